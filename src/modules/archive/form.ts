/** Defines the form of an archive, in the order of the paper form. */
import { cleanTypedName } from '@/common/text'
import { getDoctorOptions, getGridOptions } from '@/dictionary/dictionary-options'
import { toCodes } from '@/forms/conditions'
import type { Card, Field, FieldHandler, FormCondition, FormDefinition, FormRecord } from '@/forms/types'
import { clearFieldsWhile, combineHandlers, withUndo } from '@/forms/undo'
import { DISEASES } from '@/records/kinds'
import { isSameValue } from '@/records/versions'
import type { Resident } from '@/widgets/residents'
import {
  createDoorNumberInputHandler,
  onCurrentAddressBlur,
  onPermanentAddressBlur,
  onPermanentDoorNumberBlur,
} from './addresses'
import {
  type DictionaryDisease,
  getDiseaseKeys,
  getFamilyHistoryKey,
  getMedicalEventKeys,
  MEDICAL_EVENTS,
  RELATIVES,
} from './record'

/**
 * `assignTab` writes one of these two names to each card of the form.
 */
export const PERSONAL_TAB = '个人基本信息'
export const HEALTH_TAB = '个人健康信息'

/**
 * A disease added to `DISEASES` extends this type, and `firstVisitTemplates` then doesn't compile
 * until it has a template for the new kind. `VISIT_KINDS_BY_DISEASE` gives no such warning, so its
 * entry has to be added by hand.
 */
export type FirstVisitKind = keyof typeof DISEASES

/** Maps diseases, by their names in the dictionary, to the kind of visits that they require. */
const VISIT_KINDS_BY_DISEASE: Readonly<Record<string, FirstVisitKind | undefined>> = {
  高血压: 'hypertension',
  糖尿病: 'diabetes',
  慢性阻塞性肺疾病: 'copd',
}

/** Returns the kinds of visits that the diseases of an archive require. */
export const getVisitKindsFor = (
  archive: FormRecord,
  diseases: readonly DictionaryDisease[],
): FirstVisitKind[] =>
  diseases.flatMap(
    ({ code, name }) => (archive[getDiseaseKeys(code).tick] === true && VISIT_KINDS_BY_DISEASE[name]) || [],
  )

/** Omits diseases that the former archive already contains, unless the doctor has entered another date. */
export const omitFormerDiseases = (
  formerArchive: FormRecord,
  archive: FormRecord,
  diseases: readonly DictionaryDisease[],
): DictionaryDisease[] =>
  diseases.filter(({ code }) => {
    const { tick, date } = getDiseaseKeys(code)
    // A tick that is missing in the former archive counts as not entered, so the diseases of a new
    // archive all pass. For a former disease, an emptied date isn't another date, so the disease
    // is still omitted. Whether the new archive has the tick isn't checked here;
    // `getVisitKindsFor` does that.
    return formerArchive[tick] !== true || (archive[date] && !isSameValue(archive[date], formerArchive[date]))
  })

/**
 * Shared by the handler that clears the diseases and by the disease fields that it disables, so
 * both react to the same choice.
 */
export const noDiseaseCondition: FormCondition = { key: 'preIllness', chosen: '无', of: 'sfJwsList' }

/** Creates the handler that adds or removes a disease's population class and first visit when its checkbox changes. */
const createDiseaseChangeHandler = ({ code, name }: DictionaryDisease): FieldHandler | undefined => {
  // The dictionary's name must match exactly. A disease that isn't found gets no handler, so its
  // checkbox changes neither the population classes nor the planned visits.
  const visitKind = VISIT_KINDS_BY_DISEASE[name]
  if (!visitKind) return undefined
  const { popClass } = DISEASES[visitKind]
  // The first list names the field that the handler fills, the second the field that triggers it.
  // With the classes "a,b" and a disease of class "c", ticking stores "a,b,c" and unticking leaves
  // "a,b". A class that is already there isn't added twice.
  const updatePopClasses = withUndo(['specPopClass'], [getDiseaseKeys(code).tick], (form, value) => {
    const popClasses = toCodes(form.record.specPopClass)
    if (!value) form.fill({ specPopClass: popClasses.filter((other) => other !== popClass).join(',') })
    else if (!popClasses.includes(popClass)) form.fill({ specPopClass: [...popClasses, popClass].join(',') })
  })
  // Planned visits are kept in the form's state instead of the record. The kind is taken out first
  // in either case, so a repeated tick can't list it twice: ticking hypertension with
  // `['hypertension', 'diabetes']` gives `['diabetes', 'hypertension']`, and unticking gives
  // `['diabetes']`.
  const updatePlannedVisits: FieldHandler = ({ state }, value) => {
    const otherVisitKinds = (state.begins ?? []).filter((other) => other !== visitKind)
    state.begins = value ? [...otherVisitKinds, visitKind] : otherVisitKinds
  }
  return combineHandlers([updatePopClasses, updatePlannedVisits])
}

const createClearDiseasesHandler = (diseases: readonly DictionaryDisease[]): FieldHandler => {
  // Built once from the dictionary, with two entries for each disease. The same object supplies
  // the keys for the undo and the values to fill in, so the two can't differ.
  const clearedFields = Object.fromEntries(
    diseases.flatMap(({ code }) => {
      const { tick, date } = getDiseaseKeys(code)
      return Object.entries({ [tick]: false, [date]: '' })
    }),
  )
  return withUndo(Object.keys(clearedFields), ['preIllness'], (form) => {
    // The handler runs on each change of `preIllness`, but other choices leave the ticks and dates
    // alone.
    if (form.holds(noDiseaseCondition)) form.fill(clearedFields)
  })
}

/**
 * Just the entry "其他" gets a text field for a name, because the other diseases are named by their
 * label. Spreading `false` adds no properties.
 */
const createDiseaseField = (disease: DictionaryDisease): Field => {
  const { tick, date, name } = getDiseaseKeys(disease.code)
  return {
    kind: 'event',
    label: disease.name,
    tick,
    date,
    ...(disease.name === '其他' && { name, placeholder: '疾病名称' }),
    enable: { not: noDiseaseCondition },
    on: { change: createDiseaseChangeHandler(disease) },
  }
}

/**
 * Each kind of event gives three fields: the choice and two lines for details. Choosing "无"
 * disables both lines.
 */
const medicalEventFields: Field[] = MEDICAL_EVENTS.flatMap(({ key, options, code, name }): Field[] => {
  const enabledCondition: FormCondition = { not: { key, chosen: '无', of: options } }
  return [
    { kind: 'choice', label: name, key, options, wide: true },
    ...[0, 1].map((line): Field => {
      // Keys count the lines from 0 and labels from 1, so the line with index 1 is labelled with a
      // 2.
      const keys = getMedicalEventKeys(code, line)
      return {
        kind: 'event',
        label: `${name}${line + 1}`,
        placeholder: `${name}名称`,
        ...keys,
        enable: enabledCondition,
      }
    }),
  ]
})

/**
 * The code of the option for other diseases is the relative's code followed by "99". For a
 * relative with the code "07", the text field would appear once "0799" is among the choices.
 */
const familyHistoryFields: Field[] = RELATIVES.flatMap(({ code, name, options, other }): Field[] => [
  { kind: 'choices', label: name, key: getFamilyHistoryKey(code), options, wide: true },
  {
    kind: 'text',
    label: `${name}其他疾病`,
    key: other,
    show: { key: getFamilyHistoryKey(code), has: `${code}99` },
  },
])

/**
 * These are the fields that `environmentAnsweredCondition` enables. A new question about the
 * living environment has to be added here as well, or its answer would stay in the record while
 * the field is disabled.
 */
const LIVING_ENVIRONMENT_KEYS = [
  'kitchExhaustEquip',
  'poultryCorral',
  'fuelType',
  'fuelTypeOther',
  'drnkWater',
  'drnkWaterOther',
  'toilet',
]
const environmentSkippedCondition: FormCondition = { key: 'fillOrNot', is: 'n' }
/**
 * Defined as a negation, so the questions are also enabled while `fillOrNot` is still empty. Just
 * "n" disables them.
 */
const environmentAnsweredCondition: FormCondition = { not: environmentSkippedCondition }

/** Functions that run when the doctor has entered a resident. They return false to cancel a save. */
export interface ResidentCallbacks {
  /**
   * Called from both the name field and the ID number field, so it has to work whichever way the
   * doctor found the resident.
   */
  onResidentSelected: (resident: Resident) => unknown
  /**
   * Receives the text as it was typed. The form doesn't write it to the record itself.
   */
  onIdNumberEntered: (text: string) => unknown
}

const createPersonalCards = ({ onResidentSelected, onIdNumberEntered }: ResidentCallbacks): Card[] => [
  {
    title: '联系信息',
    fields: [
      {
        kind: 'resident',
        label: '居民姓名',
        key: 'residentName',
        by: 'residentName',
        typedIsNew: true,
        marked: true,
        // An object is a resident picked from the suggestions, a string is a typed name. The
        // callback's result is returned, because `false` has to reach the code that cancels a
        // save.
        settle: (form, residentOrName) =>
          typeof residentOrName === 'object'
            ? onResidentSelected(residentOrName)
            : form.fill({ residentName: cleanTypedName(residentOrName) }),
      },
      { kind: 'select', label: '性别', key: 'sex', options: 'sfSexList' },
      { kind: 'choice', label: '户主', key: 'householderRel', options: 'sfHuzhuList' },
      { kind: 'choice', label: '签约', key: 'signFlag', options: 'sfSignList' },
      { kind: 'choices', label: '人群分类', key: 'specPopClass', options: 'spopClassList', wide: true },
      {
        kind: 'resident',
        label: '身份证号',
        key: 'certNumId',
        by: 'certNumId',
        typedIsNew: true,
        placeholder: '请输入身份证号',
        marked: true,
        // Unlike a typed name, a typed number isn't filled in here. Storing it is left to the
        // callback, whose result is passed on for the same reason as above.
        settle: (_form, residentOrNumber) =>
          typeof residentOrNumber === 'object'
            ? onResidentSelected(residentOrNumber)
            : onIdNumberEntered(residentOrNumber),
      },
      { kind: 'select', label: '民族', key: 'nation', options: 'nationList', searchable: true },
      { kind: 'date', label: '出生日期', key: 'birthDate' },
      { kind: 'select', label: '常住类型', key: 'residentType', options: 'hujiList' },
      { kind: 'text', label: '本人电话', key: 'phoneNum' },
      { kind: 'text', label: '工作单位', key: 'company' },
      { kind: 'text', label: '联系人姓名', key: 'contactName' },
      { kind: 'number', label: '联系人电话', key: 'contactTel', grouped: true },
      {
        kind: 'slot',
        label: '户籍地址',
        name: 'permanentAddress',
        key: 'permanentAdd',
        on: { blur: onPermanentAddressBlur },
      },
      {
        kind: 'text',
        label: '门牌号',
        key: 'homePlaceNumber',
        on: { input: createDoorNumberInputHandler('permanent'), blur: onPermanentDoorNumberBlur },
      },
      {
        kind: 'slot',
        label: '现住址',
        name: 'currentAddress',
        key: 'currentAdd',
        on: { blur: onCurrentAddressBlur },
      },
      {
        kind: 'text',
        label: '门牌号',
        key: 'addressNumber',
        on: { input: createDoorNumberInputHandler('current') },
      },
    ],
  },
  {
    title: '其它信息',
    fields: [
      { kind: 'select', label: '文化程度', key: 'eduLevel', options: 'sfLevelList' },
      { kind: 'select', label: '职业', key: 'occupation', options: 'sfJoblList' },
      { kind: 'select', label: '婚姻状况', key: 'marryStat', options: 'sfMaritalList' },
      { kind: 'select', label: '血型', key: 'bldType', options: 'sfBloodTList' },
      { kind: 'choice', label: 'RH', key: 'rhBlood', options: 'sfRhList' },
      { kind: 'choices', label: '药物过敏史', key: 'drugallergyHis', options: 'sfAllergyList', wide: true },
      {
        kind: 'text',
        label: '其他过敏药物',
        key: 'drugallergyHisOther',
        show: {
          any: [
            { key: 'drugallergyHis', has: '0109' },
            { key: 'drugallergyHis', chosen: '其他', of: 'sfAllergyList' },
          ],
        },
      },
      { kind: 'choices', label: '暴露史', key: 'exposHis', options: 'sfExposeList', wide: true },
      { kind: 'choices', label: '支付方式', key: 'paymethCode', options: 'sfPayWaylList', wide: true },
    ],
  },
  {
    title: '建档信息',
    fields: [
      {
        kind: 'select',
        label: '责任医生',
        key: 'respDoc',
        nameKey: 'respDocName',
        options: getDoctorOptions,
        searchable: true,
      },
      {
        kind: 'select',
        label: '网格地址',
        key: 'divisionId',
        nameKey: 'divisionName',
        options: getGridOptions,
        searchable: true,
        marked: true,
      },
      {
        kind: 'select',
        label: '建档人员',
        key: 'createPer',
        nameKey: 'createName',
        options: getDoctorOptions,
        searchable: true,
      },
      { kind: 'date', label: '建档日期', key: 'createInfoTime' },
    ],
  },
]

/**
 * The diseases become fields when the form is created, so the dictionary must be loaded before.
 * With an empty list, the card still has the general question and the medical events. In the last
 * card, `fillOrNot` comes first because it governs the questions below it.
 */
const createHealthCards = (diseases: readonly DictionaryDisease[]): Card[] => [
  {
    title: '既往史',
    fields: [
      {
        kind: 'choice',
        label: '疾病',
        key: 'preIllness',
        options: 'sfJwsList',
        wide: true,
        on: { change: createClearDiseasesHandler(diseases) },
      },
      ...diseases.map(createDiseaseField),
      ...medicalEventFields,
      { kind: 'choices', label: '残疾情况', key: 'disability', options: 'sfLackList', wide: true },
      { kind: 'text', label: '其他残疾', key: 'disabilityOther', show: { key: 'disability', has: '1199' } },
    ],
  },
  {
    title: '家族史',
    fields: [
      ...familyHistoryFields,
      { kind: 'choice', label: '遗传病史', key: 'geneticDisease', options: 'geneticdisease' },
      {
        kind: 'text',
        label: '疾病名称',
        key: 'geneticNames',
        enable: { not: { key: 'geneticDisease', is: '0501' } },
      },
    ],
  },
  {
    title: '生活环境',
    fields: [
      {
        kind: 'choice',
        label: '是否填写',
        key: 'fillOrNot',
        options: 'fillList',
        wide: true,
        on: { change: clearFieldsWhile(environmentSkippedCondition, ...LIVING_ENVIRONMENT_KEYS) },
      },
      {
        kind: 'choice',
        label: '厨房排风设施',
        key: 'kitchExhaustEquip',
        options: 'sfKitList',
        enable: environmentAnsweredCondition,
      },
      {
        kind: 'choice',
        label: '燃料类型',
        key: 'fuelType',
        options: 'sfFuelList',
        enable: environmentAnsweredCondition,
      },
      { kind: 'text', label: '其他燃料', key: 'fuelTypeOther', enable: environmentAnsweredCondition },
      {
        kind: 'choice',
        label: '饮水',
        key: 'drnkWater',
        options: 'sfDrwList',
        enable: environmentAnsweredCondition,
      },
      { kind: 'text', label: '其他饮水', key: 'drnkWaterOther', enable: environmentAnsweredCondition },
      {
        kind: 'choice',
        label: '厕所',
        key: 'toilet',
        options: 'sfWcLists',
        enable: environmentAnsweredCondition,
      },
      {
        kind: 'choice',
        label: '禽畜栏',
        key: 'poultryCorral',
        options: 'sfBirdList',
        enable: environmentAnsweredCondition,
      },
    ],
  },
]

/**
 * Copies each card instead of changing it. The tab comes after the spread, so it would win over a
 * tab that a card already has.
 */
const assignTab = (tab: string, cards: readonly Card[]): Card[] => cards.map((card) => ({ ...card, tab }))

/** `diseases` are those of the server's dictionary. */
export const createArchiveForm = (
  diseases: readonly DictionaryDisease[],
  callbacks: ResidentCallbacks,
): FormDefinition => ({
  cards: [
    ...assignTab(PERSONAL_TAB, createPersonalCards(callbacks)),
    ...assignTab(HEALTH_TAB, createHealthCards(diseases)),
  ],
})
