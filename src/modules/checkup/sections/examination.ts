/*
 * Defines the physical examination tab, from organ functions and skin to breasts and gynaecology.
 * Most fields come from `createFindingField`, which joins a choice with an optional description
 * that depends on the chosen code. Two further creators build on it: one makes the choice
 * clearable, and the other also disables the description for a normal organ. Deselecting teeth is
 * handled by `clearDeselectedTeeth`, which runs when the tooth field changes.
 */
import type { OptionListName } from '@/dictionary'
import type { SingleChoiceField } from '@/forms/types'
import { type CheckupCard, type CheckupField, type CheckupKey, createTabCards } from '../cards'
import { clearDeselectedTeeth, TOOTH_FINDINGS_KEY } from './teeth'

/**
 * Serves both the organ function card and the skin card. The dots are levels of the stored data:
 * `peData.peOrgan.skin` ends up as `peOrgan.skin` in the JSON text of the column `peData`. With
 * another prefix, values that are already stored would no longer be found.
 */
const organFunctionKey = 'peData.peOrgan'
/**
 * The breath sounds under this key use the option list `yanliList`, which the fundus field on the
 * skin card uses too. A change to that list affects both fields.
 */
const lungsKey = 'peData.peLungs'
/**
 * Only the murmur has a description here. The rate is a plain number, and the rhythm is a choice
 * without a remark.
 */
const heartKey = 'peData.peHeart'
/**
 * Reaches further than the abdomen: the fields for legs, anus, breasts, gynaecology and other
 * findings are stored under this key as well. Moving one of those cards elsewhere in the tab
 * doesn't change where its values belong.
 */
const abdomenKey = 'peData.peAbdomen'

/**
 * An option list whose field has a description must use this code for the normal finding. For the
 * skin, '' and '1' meet the no-finding condition, so the description gets no room, while '2' gives
 * it room. Gynaecological fields treat '' differently from '1': both deny the room, but only '1'
 * disables the description. In the breast field, the code also marks the option that can't be
 * combined with others.
 */
const NO_FINDING_CODE = '1'
/** Creates a condition that is met if the organ is normal or wasn't examined. */
const createNoFindingCondition = (key: CheckupKey) => ({ key, is: ['', NO_FINDING_CODE] }) as const

/** Creates a choice field. If the finding isn't normal, the doctor can describe it under `descriptionKey`. */
const createFindingField = (
  label: string,
  key: CheckupKey,
  options: OptionListName,
  descriptionKey?: CheckupKey,
): SingleChoiceField<CheckupKey> => ({
  kind: 'choice',
  label,
  key,
  options,
  ...(descriptionKey && { remark: { key: descriptionKey, room: { not: createNoFindingCondition(key) } } }),
})

/** Not every resident gets this examination, so the choice can be cleared. */
const createOptionalFindingField = (...findingArgs: Parameters<typeof createFindingField>): CheckupField => ({
  ...createFindingField(...findingArgs),
  clearable: true,
})

/** The description is disabled if the organ is normal. */
const createGynaecologicalField = (
  label: string,
  key: CheckupKey,
  descriptionKey: CheckupKey,
): CheckupField => ({
  ...createFindingField(label, key, 'isYichang'),
  clearable: true,
  remark: {
    key: descriptionKey,
    room: { not: createNoFindingCondition(key) },
    enable: { not: { key, is: NO_FINDING_CODE } },
  },
})

/**
 * Descriptions have no common key pattern, as `abSkinDescr`, `lungRalphDescr` and
 * `abdominalMassAbdescr` show, so they are passed one by one instead of being derived from the
 * finding's key. The keys are paths in the stored data, so their spelling must stay as it is. In
 * the labels of fundus, foot pulse and anal examination, the asterisk goes with a choice that can
 * be cleared again. Cards with a `permission` depend on that entry in the form's state, as
 * '/cortex' does for the skin card.
 */
export const examinationCards: readonly CheckupCard[] = createTabCards('/physicalinformation', [
  {
    title: '脏器功能',
    nature: 'measured',
    permission: '/viscera',
    fields: [
      createFindingField('口唇', `${organFunctionKey}.organFuncOralLip`, 'mouthJunLie'),
      {
        kind: 'slot',
        label: '齿列',
        name: 'teeth',
        key: TOOTH_FINDINGS_KEY,
        wide: true,
        on: { change: clearDeselectedTeeth },
      },
      createFindingField('咽部', `${organFunctionKey}.organFuncOralPharynx`, 'yanbuList'),
      {
        kind: 'pair',
        label: '视力',
        keys: [`${organFunctionKey}.lelfEyeVision`, `${organFunctionKey}.rigthEyeVision`],
        placeholders: ['左眼', '右眼'],
        words: true,
      },
      {
        kind: 'pair',
        label: '矫正视力',
        keys: [`${organFunctionKey}.smokingInfoCess`, `${organFunctionKey}.rigthEyeVisionCor`],
        placeholders: ['左眼', '右眼'],
      },
      createFindingField('听力', `${organFunctionKey}.hearing`, 'tingliList'),
      createFindingField('运动功能', `${organFunctionKey}.motorFunc`, 'sportsList'),
    ],
  },
  {
    title: '皮肤',
    nature: 'measured',
    permission: '/cortex',
    fields: [
      createOptionalFindingField(
        '眼底*',
        `${organFunctionKey}.fundus`,
        'yanliList',
        `${organFunctionKey}.abFundusDescr`,
      ),
      createFindingField('皮肤', `${organFunctionKey}.skin`, 'pifuList', `${organFunctionKey}.abSkinDescr`),
      createFindingField(
        '巩膜',
        `${organFunctionKey}.sclera`,
        'gongmoList',
        `${organFunctionKey}.abScleralDescr`,
      ),
      createFindingField(
        '淋巴结',
        `${organFunctionKey}.lymphNode`,
        'linbajieList',
        `${organFunctionKey}.abLymphNodeDecr`,
      ),
    ],
  },
  {
    title: '肺部',
    nature: 'measured',
    permission: '/lung',
    fields: [
      createFindingField('桶状胸', `${lungsKey}.lungBarrelChst`, 'lungChst'),
      createFindingField(
        '呼吸音',
        `${lungsKey}.lungRespiratorySds`,
        'yanliList',
        `${lungsKey}.lungRespiratoryDescr`,
      ),
      createFindingField('罗音', `${lungsKey}.lungRalph`, 'luoyinList', `${lungsKey}.lungRalphDescr`),
    ],
  },
  {
    title: '心脏',
    nature: 'measured',
    permission: '/heart',
    fields: [
      { kind: 'number', label: '心率', key: `${heartKey}.heartRate`, unit: '次/分钟' },
      createFindingField('心律', `${heartKey}.heartRhythm`, 'xinlvList'),
      createFindingField('杂音', `${heartKey}.heartMurmur`, 'heartMurmur', `${heartKey}.heartMurmurDescr`),
    ],
  },
  {
    title: '腹部',
    nature: 'measured',
    permission: '/abdomen',
    fields: [
      createFindingField(
        '压痛',
        `${abdomenKey}.abdominalTenderness`,
        'abdominalTenderness',
        `${abdomenKey}.abdominalTendernessAbdescr`,
      ),
      createFindingField(
        '包块',
        `${abdomenKey}.abdominalMass`,
        'abdominalMass',
        `${abdomenKey}.abdominalMassAbdescr`,
      ),
      createFindingField(
        '肝大',
        `${abdomenKey}.abdominalHepatomegaly`,
        'abdominalHepatomegaly',
        `${abdomenKey}.abdominalHepatomegalyAbdescr`,
      ),
      createFindingField(
        '脾大',
        `${abdomenKey}.abdominalSplen`,
        'abdominalSplen',
        `${abdomenKey}.abdominalDescr`,
      ),
      createFindingField(
        '移动性浊音',
        `${abdomenKey}.abdominalMbVoice`,
        'abdominalMbVoice',
        `${abdomenKey}.abdominalMbVoiceDescr`,
      ),
    ],
  },
  {
    title: '下肢和肛门',
    nature: 'measured',
    fields: [
      createOptionalFindingField('足背动脉搏动*', `${abdomenKey}.dorPedisArteryPuls`, 'zumaidongList'),
      createFindingField('下肢水肿', `${abdomenKey}.edemaLoLimb`, 'xiazhiList'),
      createOptionalFindingField(
        '肛门指诊*',
        `${abdomenKey}.analExam`,
        'gangmenList',
        `${abdomenKey}.anusAbDescr`,
      ),
    ],
  },
  {
    title: '乳腺和妇科',
    nature: 'measured',
    fields: [
      {
        kind: 'choices',
        label: '乳腺*',
        key: `${abdomenKey}.gynMagland`,
        options: 'gynMagland',
        asList: true,
        exclusive: { code: NO_FINDING_CODE, how: 'swap' },
        remark: {
          key: `${abdomenKey}.gynMaglandDescr`,
          room: { not: createNoFindingCondition(`${abdomenKey}.gynMagland`) },
        },
        wide: true,
      },
      { kind: 'heading', label: '妇科*' },
      createGynaecologicalField('外阴', `${abdomenKey}.gynVulva`, `${abdomenKey}.gynVulvaAbDescr`),
      createGynaecologicalField('阴道', `${abdomenKey}.gynVagina`, `${abdomenKey}.gynVaginaAbDescr`),
      createGynaecologicalField('宫颈', `${abdomenKey}.gynCervix`, `${abdomenKey}.gynCervixAbDescr`),
      createGynaecologicalField('宫体', `${abdomenKey}.gynUterineBd`, `${abdomenKey}.gynUterineBdAbdescr`),
      createGynaecologicalField('附件', `${abdomenKey}.gynAnnex`, `${abdomenKey}.gynAnnexAbdescr`),
    ],
  },
  {
    title: '其他*',
    nature: 'measured',
    fields: [{ kind: 'text', label: '其他*', key: `${abdomenKey}.phyExamOther`, wide: true }],
  },
])
