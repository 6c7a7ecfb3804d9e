import { createServerId } from './chance'

export interface Menu {
  id: string
  parentId: string
  code: string
  path: string
  name: string
  /** 1 a page or a group of pages, 2 a button. */
  category: 1 | 2
  isOpen: 1
  status: 1
  sort: number
}

function menu(parent: Menu | undefined, code: string, path: string, name: string, sort: number): Menu {
  const id = createServerId(`menu ${parent?.code} ${code} ${path}`)
  return { id, parentId: parent?.id ?? '0', code, path, name, category: 1, isOpen: 1, status: 1, sort }
}

type Page = (module: Menu, position: number) => Menu[]

/** `buttons` says what each button does and how it is called: "handleEdit 编辑, handleDel 删除". */
const page =
  (code: string, path: string, name: string, buttons = ''): Page =>
  (module, position) => {
    const own = menu(module, code, `pages/demo/${path}`, name, position)
    const below = buttons.split(', ').filter(Boolean)
    return [
      own,
      ...below.map((button, i): Menu => {
        const [action = '', caption = ''] = button.split(' ')
        return { ...menu(own, '', action, caption, i + 1), category: 2 }
      }),
    ]
  }

const module = (code: string, path: string, name: string, sort: number, pages: Page[]): Menu[] => {
  const own = menu(undefined, code, path, name, sort)
  return [own, ...pages.flatMap((below, i) => below(own, i + 1))]
}

const ROW =
  'handleCreate 新建, infoPopupOpen 检查, handleGoFamily 签约, handleEdit 编辑, handleSwitch 转换, handleDel 删除'
const SHORT_ROW = 'handleCreate 新建, handleEdit 编辑, handleDel 删除'
const ARCHIVE_BAR =
  'gotoCreat 新建档案, batchUpload 批量上传, openUploadAll 一键上传, test1 体检数据, getProfile 拉取数据'
const ARCHIVE_ROW = 'handleEdit 编辑, infoPopupOpen 检查, goPersonSign 签约, handleDel 删除'

/** The parts of the check-up form, each a right of its own. */
const CHECKUP_PARTS = `
  gensit detection bloodtest symptom assess selfassessment
  lifestyle physical dietaryhabit smoking drinking contacthistory
  physicalinformation viscera cortex lung heart abdomen
  healthproblem bloodvessel kidneydisease heartdisease vasculardisease eyedisease nervousdisease othersdisease
  chronicDisease
  treatment hospitalhistory familyhistory drugusage inoculatehistory
  healthevaluation healthassessment healthguide riskcontrol remark`

/** Every page and every button. */
export const menus: Menu[] = [
  ...module('follow', 'followvisit', '随访', 1, [
    page('follow-01', 'followList/recordList', '档案列表', `${ARCHIVE_BAR}, ${ARCHIVE_ROW}`),
    page('follow-02', 'dietary/tcm-dietary-list', '药食同源'),
    page(
      'follow-03',
      'followList/highblood-followList',
      '高血压列表',
      `batchUpload 批量上传, heightDiagnose 专档, heightVisit 随访, ${ROW}`,
    ),
    page(
      'follow-04',
      'followList/sugar-followList',
      '糖尿病列表',
      `batchUpload 批量上传, diabetesDiagnose 专档, diabetesVisit 随访, ${ROW}`,
    ),
    page(
      'follow-05-01',
      'followList/copd-screening-list',
      '慢阻肺筛查问卷列表',
      `batchUpload 批量上传, copd-screening-form 新建筛查问卷, ${SHORT_ROW}`,
    ),
    page(
      'follow-05-02',
      'followList/copd-followList',
      '慢阻肺列表',
      `batchUpload 批量上传, copdDiagnose 专档, copdVisit 新建常规随访, ${ROW}`,
    ),
    page(
      'follow-05-03',
      'followList/copd-activeList',
      '慢阻肺主动随访列表',
      `batchUpload 批量上传, copdActiveVisit 新建主动随访, ${SHORT_ROW}`,
    ),
    page('follow-06', 'followList/highblood-mindList', '高血压专档'),
    page('follow-07', 'followList/sugar-mindList', '糖尿病专档'),
    page('follow-08', 'followList/copd-mindList', '慢阻肺专档'),
    page(
      'follow-12',
      'followList/common-followList',
      '一般人群列表',
      `batchUpload 批量上传, commonVisit 随访, ${ROW}`,
    ),
  ]),
  ...module('sign', 'householdsign', '家医签约', 2, [
    page('sign-01', 'fang/familyList', '家庭档案管理'),
    page('sign-02', 'followList/personSignList', '个人签约管理'),
  ]),
  ...module('checkup', 'jktj', '体检', 3, [
    page('checkup-01', 'kvo/index', '体检'),
    page('checkup-02', 'tijian/tjList', '体检列表'),
  ]),
  ...module('constitution', 'medicine', '老年人中医药', 4, [
    page('constitution-01', 'tijian/kvotcm', '中医药'),
    page('constitution-02', 'tijian/kvotcmList', '中医药列表'),
  ]),
  ...CHECKUP_PARTS.trim()
    .split(/\s+/)
    .map((part, i) => menu(undefined, part, `/${part}`, part, i + 1)),
]
