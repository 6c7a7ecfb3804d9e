import type { OptionListName } from '@/dictionary'
import type { SingleChoiceField } from '@/forms/types'
import { type CheckupCard, type CheckupField, type CheckupKey, createTabCards } from '../cards'
import { clearClosedToothRows, TEETH_KEY } from './teeth'

const organ = 'peData.peOrgan'
const lungs = 'peData.peLungs'
const heart = 'peData.peHeart'
const abdomen = 'peData.peAbdomen'

const NO_FINDING = '1'
/** Nothing was looked at, or all is well. */
const nothing = (key: CheckupKey) => ({ key, is: ['', NO_FINDING] }) as const

/** What was found, and its description. */
const finding = (
  label: string,
  key: CheckupKey,
  options: OptionListName,
  description?: CheckupKey,
): SingleChoiceField<CheckupKey> => ({
  kind: 'choice',
  label,
  key,
  options,
  ...(description && { remark: { key: description, room: { not: nothing(key) } } }),
})

/** Not everybody is examined for it, so the choice can be taken back. */
const seldom = (...about: Parameters<typeof finding>): CheckupField => ({
  ...finding(...about),
  clearable: true,
})

/** Without a finding its description is locked. */
const gynaecological = (label: string, key: CheckupKey, description: CheckupKey): CheckupField => ({
  ...finding(label, key, 'isYichang'),
  clearable: true,
  remark: { key: description, room: { not: nothing(key) }, enable: { not: { key, is: NO_FINDING } } },
})

export const examination: readonly CheckupCard[] = createTabCards('/physicalinformation', [
  {
    title: '脏器功能',
    nature: 'measured',
    right: '/viscera',
    fields: [
      finding('口唇', `${organ}.organFuncOralLip`, 'mouthJunLie'),
      {
        kind: 'slot',
        label: '齿列',
        name: 'teeth',
        key: TEETH_KEY,
        wide: true,
        on: { change: clearClosedToothRows },
      },
      finding('咽部', `${organ}.organFuncOralPharynx`, 'yanbuList'),
      {
        kind: 'pair',
        label: '视力',
        keys: [`${organ}.lelfEyeVision`, `${organ}.rigthEyeVision`],
        placeholders: ['左眼', '右眼'],
        words: true,
      },
      {
        kind: 'pair',
        label: '矫正视力',
        keys: [`${organ}.smokingInfoCess`, `${organ}.rigthEyeVisionCor`],
        placeholders: ['左眼', '右眼'],
      },
      finding('听力', `${organ}.hearing`, 'tingliList'),
      finding('运动功能', `${organ}.motorFunc`, 'sportsList'),
    ],
  },
  {
    title: '皮肤',
    nature: 'measured',
    right: '/cortex',
    fields: [
      seldom('眼底*', `${organ}.fundus`, 'yanliList', `${organ}.abFundusDescr`),
      finding('皮肤', `${organ}.skin`, 'pifuList', `${organ}.abSkinDescr`),
      finding('巩膜', `${organ}.sclera`, 'gongmoList', `${organ}.abScleralDescr`),
      finding('淋巴结', `${organ}.lymphNode`, 'linbajieList', `${organ}.abLymphNodeDecr`),
    ],
  },
  {
    title: '肺部',
    nature: 'measured',
    right: '/lung',
    fields: [
      finding('桶状胸', `${lungs}.lungBarrelChst`, 'lungChst'),
      finding('呼吸音', `${lungs}.lungRespiratorySds`, 'yanliList', `${lungs}.lungRespiratoryDescr`),
      finding('罗音', `${lungs}.lungRalph`, 'luoyinList', `${lungs}.lungRalphDescr`),
    ],
  },
  {
    title: '心脏',
    nature: 'measured',
    right: '/heart',
    fields: [
      { kind: 'number', label: '心率', key: `${heart}.heartRate`, unit: '次/分钟' },
      finding('心律', `${heart}.heartRhythm`, 'xinlvList'),
      finding('杂音', `${heart}.heartMurmur`, 'heartMurmur', `${heart}.heartMurmurDescr`),
    ],
  },
  {
    title: '腹部',
    nature: 'measured',
    right: '/abdomen',
    fields: [
      finding(
        '压痛',
        `${abdomen}.abdominalTenderness`,
        'abdominalTenderness',
        `${abdomen}.abdominalTendernessAbdescr`,
      ),
      finding('包块', `${abdomen}.abdominalMass`, 'abdominalMass', `${abdomen}.abdominalMassAbdescr`),
      finding(
        '肝大',
        `${abdomen}.abdominalHepatomegaly`,
        'abdominalHepatomegaly',
        `${abdomen}.abdominalHepatomegalyAbdescr`,
      ),
      finding('脾大', `${abdomen}.abdominalSplen`, 'abdominalSplen', `${abdomen}.abdominalDescr`),
      finding(
        '移动性浊音',
        `${abdomen}.abdominalMbVoice`,
        'abdominalMbVoice',
        `${abdomen}.abdominalMbVoiceDescr`,
      ),
    ],
  },
  {
    title: '下肢和肛门',
    nature: 'measured',
    fields: [
      seldom('足背动脉搏动*', `${abdomen}.dorPedisArteryPuls`, 'zumaidongList'),
      finding('下肢水肿', `${abdomen}.edemaLoLimb`, 'xiazhiList'),
      seldom('肛门指诊*', `${abdomen}.analExam`, 'gangmenList', `${abdomen}.anusAbDescr`),
    ],
  },
  {
    title: '乳腺和妇科',
    nature: 'measured',
    fields: [
      {
        kind: 'choices',
        label: '乳腺*',
        key: `${abdomen}.gynMagland`,
        options: 'gynMagland',
        asList: true,
        exclusive: { code: NO_FINDING, how: 'swap' },
        remark: {
          key: `${abdomen}.gynMaglandDescr`,
          room: { not: nothing(`${abdomen}.gynMagland`) },
        },
        wide: true,
      },
      { kind: 'heading', label: '妇科*' },
      gynaecological('外阴', `${abdomen}.gynVulva`, `${abdomen}.gynVulvaAbDescr`),
      gynaecological('阴道', `${abdomen}.gynVagina`, `${abdomen}.gynVaginaAbDescr`),
      gynaecological('宫颈', `${abdomen}.gynCervix`, `${abdomen}.gynCervixAbDescr`),
      gynaecological('宫体', `${abdomen}.gynUterineBd`, `${abdomen}.gynUterineBdAbdescr`),
      gynaecological('附件', `${abdomen}.gynAnnex`, `${abdomen}.gynAnnexAbdescr`),
    ],
  },
  {
    title: '其他*',
    nature: 'measured',
    fields: [{ kind: 'text', label: '其他*', key: `${abdomen}.phyExamOther`, wide: true }],
  },
])
