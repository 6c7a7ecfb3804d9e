/*
 * Overwrites the option lists in `partten` with the dictionaries that `getDictionaryMap` returns.
 * `setDictionaryMap` hands over one dictionary at a time, and `applyDictionary` looks up its code
 * in `DICTIONARY_OPTION_LISTS` to find the lists to assign. The dictionary of population classes
 * also rebuilds two lookups by code, from which names and badges are read. Lists that no
 * dictionary matches keep what they had.
 */
import { getDictionaryMap, invalidateBigDataCache } from '@/config/cache'
import type { Dictionary, DictionaryItem } from '@/config/types'
import { type OptionListName, partten } from './index'

/**
 * The option lists that each server dictionary replaces. If two dictionaries replace the same list, the later one
 * applies.
 */
export const DICTIONARY_OPTION_LISTS: [code: string, list: OptionListName, order?: 'reversed'][] = [
  ['household_cond', 'hujiList'],
  ['nation', 'nationList'],
  ['sex', 'sfSexList'],
  ['marry_stat', 'sfMaritalList'],
  ['bld_type', 'sfBloodTList'],
  ['rh_blood', 'sfRhList'],
  ['edu_level', 'sfLevelList'],
  ['occupation', 'sfJoblList'],
  ['paymeth_code', 'sfPayWaylList'],
  ['spec_pop_class', 'spopClassList'],
  ['preIllness', 'sfJwsList'],
  ['family_history_father', 'sffatherList'],
  ['family_history_mother', 'sfmotherList'],
  ['family_history_brothers and sisters', 'sfbrothersList'],
  ['family_history_children', 'sfchildrenList'],
  ['expos_his', 'sfExposeList'],
  ['drugallergy_his', 'sfAllergyList'],
  ['yes_no_char', 'fillList'],
  ['fuel_type', 'sfFuelList'],
  ['toilet', 'sfWcLists'],
  ['poultry_corral', 'sfBirdList'],
  ['followup_meth', 'sfTypeList'],
  ['visit_effect', 'sfValueList'],
  ['no_visit_reason', 'sfCauseList'],
  ['psych_adjst', 'xinliStatusList'],
  ['compli_beh', 'xinliStatusList'],
  ['followup_class', 'sfTTypeList'],
  ['risk_level', 'sfRankList'],
  ['whether_transform', 'sfTrList'],
  ['treat', 'treatList'],
  ['medicine_not', 'sfIrregularityList'],
  ['hyptens_reactions', 'sfBadList'],
  ['adverse_reactions', 'sfBBadList'],
  ['hyp_reac', 'sfWhippleList'],
  ['comsmpt_unit', 'unitList'],
  ['health_smoking_info_status', 'smokeStatus'],
  ['hyptens_smoking_info_status', 'sfSmokingList'],
  ['drk_info_frq', 'drinkStatus'],
  ['hypten_drk_frq', 'sfDringList'],
  ['drk_info_is_abs_year', 'drkInfoIsAbsYear'],
  ['drk_info_type', 'wineTypeList'],
  ['hyptens_drk_info_type', 'zdwineTypeList'],
  ['slt_intake', 'saleStatusList'],
  ['target_salt', 'saleStatusList'],
  ['eating_habits', 'eatUsual'],
  ['hyptens_eating_habits', 'eatUsual'],
  ['phy_exer_frq', 'sfWorkList'],
  ['hyptens_exer_frq', 'sfWorkList'],
  ['hyptens_symptoms', 'sfZzList'],
  ['checkout_src', 'sfCheckWaymList'],
  ['hyptens_family_histroy', 'sfFamList'],
  ['clinic_address', 'sfSeedoctorList'],
  ['viability', 'sfCareList'],
  ['lung_chst', 'isOrNot'],
  ['diabates_symptoms', 'tnBzList'],
  ['diabates_dor_pedis_artery_puls', 'sfZbList'],
  ['diabates_type', 'sfCaseList'],
  ['diabates_type', 'sfTypeCaseList'],
  ['risk_factors', 'sfHazardList'],
  ['symptoms', 'zzList'],
  ['elder_self_assess', 'healthZwPgList'],
  ['elder_cognitive', 'oldMenStatus'],
  ['emotional_state', 'oldMenStatus'],
  ['factors_exposure_history_any_harm', 'isHarmStatus', 'reversed'],
  ['dust_measures', 'isHarmStatus1', 'reversed'],
  ['radiate_measures', 'isHarmStatus2', 'reversed'],
  ['physical_factor_measures', 'isHarmStatus3', 'reversed'],
  ['chemical_substances_measures', 'isHarmStatus4', 'reversed'],
  ['others_measures', 'isHarmStatus5', 'reversed'],
  ['cerebrovascularDisease', 'naoxueguanList'],
  ['kidneyDisease', 'shenzangList'],
  ['heartDisease', 'xinzangList'],
  ['vascularDisease', 'xueguanList'],
  ['eyeDisease', 'yanbuList1'],
  ['chronicDisease', 'chronicDiseaseList'],
  ['otherNeurologicalDisease', 'shenjingList'],
  ['OtherSystemicDiseases', 'otherDiseasesone'],
  ['health_guide', 'zhidaoList'],
  ['risk_control', 'weixianList'],
  ['organ_func_oral_lip', 'mouthJunLie'],
  ['organ_func_oral_pharynx', 'yanbuList'],
  ['hearing', 'tingliList'],
  ['motor_func', 'sportsList'],
  ['skin', 'pifuList'],
  ['sclera', 'gongmoList'],
  ['lymph_node', 'linbajieList'],
  ['lung_chst', 'lungChst'],
  ['lung_sds', 'yanliList'],
  ['lung_ralph', 'luoyinList'],
  ['heart_rhythm', 'xinlvList'],
  ['heart_murmur', 'heartMurmur'],
  ['abdominal_tenderness', 'abdominalTenderness'],
  ['abdominal_mass', 'abdominalMass'],
  ['abdominal_hepatomegaly', 'abdominalHepatomegaly'],
  ['abdominal_splen', 'abdominalSplen'],
  ['abdominal_mb_voice', 'abdominalMbVoice'],
  ['edema_lo_limb', 'xiazhiList'],
  ['dor_pedis_artery_puls', 'zumaidongList'],
  ['anal_exam', 'gangmenList'],
  ['gyn_magland', 'ruxianList'],
  ['gyn_magland', 'gynMagland'],
  ['yes_no', 'isOrNot1', 'reversed'],
  ['ip', 'ip'],
]

/**
 * Rebuilds both lookups from empty objects, so a class that the server no longer sends loses its
 * name and badge. Classes without a remark get a name but no entry in `spopClassIcons`. The fixed
 * badges are assigned last, so they win over a remark: if "05" arrives with another badge, it
 * still ends up as "高". With an empty list, just these three badges remain.
 */
function updatePopulationClasses(classes: DictionaryItem[]): void {
  partten.spopClassMap = {}
  partten.spopClassIcons = {}
  for (const { dictKey, dictValue, remark } of classes) {
    partten.spopClassMap[dictKey] = dictValue
    if (remark) partten.spopClassIcons[dictKey] = remark
  }
  // Chronic diseases keep their badges, whatever the server sends.
  Object.assign(partten.spopClassIcons, { '05': '高', '06': '糖', '15': '阻' })
}

function applyDictionary({ code, children }: Dictionary): void {
  // A dictionary without children empties its lists rather than leaving the earlier options in
  // place.
  const items = children ?? []
  // The loop doesn't stop at the first match, because one code can fill several lists:
  // "diabates_type" sets both `sfCaseList` and `sfTypeCaseList`.
  for (const [dictionaryCode, listName, order] of DICTIONARY_OPTION_LISTS) {
    // `reverse()` works in place, so it gets a copy; otherwise it would reorder the dictionary's
    // own children. Lists without an order receive the children array itself, so lists filled by
    // the same code share one array, and changing one in place changes the other.
    if (dictionaryCode === code) partten[listName] = order ? [...items].reverse() : items
  }
  if (code === 'spec_pop_class') updatePopulationClasses(items)
}

/** Replaces the built-in options with the downloaded ones. Forms that are already open keep their options. */
export function setDictionaryMap(refresh = false): void {
  // Must come before the read below, as dropping the entry afterwards couldn't affect the
  // dictionaries applied in this call.
  if (refresh) invalidateBigDataCache('dictionaryMap')
  const dictionaries = getDictionaryMap()
  // Without an array there is nothing to apply, and `partten` stays as it is.
  if (!Array.isArray(dictionaries)) return
  // The order of this array decides which dictionary wins a shared list, not the order of the
  // table. If "compli_beh" comes after "psych_adjst" here, its items end up in `xinliStatusList`.
  for (const dictionary of dictionaries) {
    // Caught for each dictionary, so that a malformed one, such as a null entry, is logged and the
    // loop goes on to the next.
    try {
      applyDictionary(dictionary)
    } catch (error) {
      console.warn('字典格式有误，沿用原有选项', error)
    }
  }
}
