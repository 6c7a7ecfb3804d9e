import { createServerId } from './random'

export interface Menu {
  id: string
  parentId: string
  code: string
  path: string
  name: string
  /** 1 for a page or a group of pages, 2 for a button. */
  category: 1 | 2
  isOpen: 1
  status: 1
  sort: number
}

function createMenu(parent: Menu | undefined, code: string, path: string, name: string, sort: number): Menu {
  const id = createServerId(`menu ${parent?.code} ${code} ${path}`)
  return { id, parentId: parent?.id ?? '0', code, path, name, category: 1, isOpen: 1, status: 1, sort }
}

type MenuFactory = (module: Menu, position: number) => Menu[]

/** `buttons` lists the action and the caption of each button: "handleEdit 编辑, handleDel 删除". */
const definePage =
  (code: string, path: string, name: string, buttons = ''): MenuFactory =>
  (moduleMenu, position) => {
    const pageMenu = createMenu(moduleMenu, code, `pages/demo/${path}`, name, position)
    const buttonDefinitions = buttons.split(', ').filter(Boolean)
    return [
      pageMenu,
      ...buttonDefinitions.map((button, i): Menu => {
        const [action = '', caption = ''] = button.split(' ')
        return { ...createMenu(pageMenu, '', action, caption, i + 1), category: 2 }
      }),
    ]
  }

const createModuleMenus = (
  code: string,
  path: string,
  name: string,
  sort: number,
  pageMenuFactories: MenuFactory[],
): Menu[] => {
  const moduleMenu = createMenu(undefined, code, path, name, sort)
  return [
    moduleMenu,
    ...pageMenuFactories.flatMap((createPageMenus, i) => createPageMenus(moduleMenu, i + 1)),
  ]
}

const ROW_BUTTONS =
  'handleCreate 新建, infoPopupOpen 检查, handleGoFamily 签约, handleEdit 编辑, handleSwitch 转换, handleDel 删除'
const SHORT_ROW_BUTTONS = 'handleCreate 新建, handleEdit 编辑, handleDel 删除'
const ARCHIVE_TOOLBAR_BUTTONS =
  'gotoCreat 新建档案, batchUpload 批量上传, openUploadAll 一键上传, test1 体检数据, getProfile 拉取数据'
const ARCHIVE_ROW_BUTTONS = 'handleEdit 编辑, infoPopupOpen 检查, goPersonSign 签约, handleDel 删除'

/** Sections of the check-up form, each with its own permission. */
const CHECKUP_SECTIONS = `
  gensit detection bloodtest symptom assess selfassessment
  lifestyle physical dietaryhabit smoking drinking contacthistory
  physicalinformation viscera cortex lung heart abdomen
  healthproblem bloodvessel kidneydisease heartdisease vasculardisease eyedisease nervousdisease othersdisease
  chronicDisease
  treatment hospitalhistory familyhistory drugusage inoculatehistory
  healthevaluation healthassessment healthguide riskcontrol remark`

/** Permissions for all pages and buttons. */
export const menus: Menu[] = [
  ...createModuleMenus('follow', 'followvisit', '随访', 1, [
    definePage(
      'follow-01',
      'followList/recordList',
      '档案列表',
      `${ARCHIVE_TOOLBAR_BUTTONS}, ${ARCHIVE_ROW_BUTTONS}`,
    ),
    definePage('follow-02', 'dietary/tcm-dietary-list', '药食同源'),
    definePage(
      'follow-03',
      'followList/highblood-followList',
      '高血压列表',
      `batchUpload 批量上传, heightDiagnose 专档, heightVisit 随访, ${ROW_BUTTONS}`,
    ),
    definePage(
      'follow-04',
      'followList/sugar-followList',
      '糖尿病列表',
      `batchUpload 批量上传, diabetesDiagnose 专档, diabetesVisit 随访, ${ROW_BUTTONS}`,
    ),
    definePage(
      'follow-05-01',
      'followList/copd-screening-list',
      '慢阻肺筛查问卷列表',
      `batchUpload 批量上传, copd-screening-form 新建筛查问卷, ${SHORT_ROW_BUTTONS}`,
    ),
    definePage(
      'follow-05-02',
      'followList/copd-followList',
      '慢阻肺列表',
      `batchUpload 批量上传, copdDiagnose 专档, copdVisit 新建常规随访, ${ROW_BUTTONS}`,
    ),
    definePage(
      'follow-05-03',
      'followList/copd-activeList',
      '慢阻肺主动随访列表',
      `batchUpload 批量上传, copdActiveVisit 新建主动随访, ${SHORT_ROW_BUTTONS}`,
    ),
    definePage('follow-06', 'followList/highblood-mindList', '高血压专档'),
    definePage('follow-07', 'followList/sugar-mindList', '糖尿病专档'),
    definePage('follow-08', 'followList/copd-mindList', '慢阻肺专档'),
    definePage(
      'follow-12',
      'followList/common-followList',
      '一般人群列表',
      `batchUpload 批量上传, commonVisit 随访, ${ROW_BUTTONS}`,
    ),
  ]),
  ...createModuleMenus('sign', 'householdsign', '家医签约', 2, [
    definePage('sign-01', 'fang/familyList', '家庭档案管理'),
    definePage('sign-02', 'followList/personSignList', '个人签约管理'),
  ]),
  ...createModuleMenus('checkup', 'jktj', '体检', 3, [
    definePage('checkup-01', 'kvo/index', '体检'),
    definePage('checkup-02', 'tijian/tjList', '体检列表'),
  ]),
  ...createModuleMenus('constitution', 'medicine', '老年人中医药', 4, [
    definePage('constitution-01', 'tijian/kvotcm', '中医药'),
    definePage('constitution-02', 'tijian/kvotcmList', '中医药列表'),
  ]),
  ...CHECKUP_SECTIONS.trim()
    .split(/\s+/)
    .map((section, i) => createMenu(undefined, section, `/${section}`, section, i + 1)),
]
