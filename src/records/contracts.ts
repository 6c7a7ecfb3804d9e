import { createEmptyLists, createEmptyTexts, createZeroValues } from './blank'

/** A blank family contract. */
export const contractFormData = {
  ...createEmptyTexts(
    'assesDoc',
    'assesDocName',
    'certNumId',
    'contractDoc',
    'contractDocId',
    'contractInfo',
  ),
  /** Contains a `contractItemData` for each member. */
  ...createEmptyLists('contractItemList'),
  ...createEmptyTexts('contractor', 'contractorRel'),
  ...createZeroValues('createDept', 'createId'),
  ...createEmptyTexts('createName', 'createOrg', 'createOrgName', 'createPer', 'createTime'),
  ...createZeroValues('createUser'),
  ...createEmptyTexts('dissolTime', 'dissolver', 'dissolverSigin', 'divisionId', 'empiId', 'failMsg'),
  ...createZeroValues('familyId'),
  ...createEmptyTexts('familyPhone'),
  ...createZeroValues('guardCertNum'),
  ...createEmptyTexts('guardName', 'healthPassNo', 'homeAddress', 'houseNum'),
  ...createZeroValues('id', 'infoNum', 'isDeleted'),
  ...createEmptyTexts('isTerminContract', 'logeTime', 'modStat', 'no'),
  ...createZeroValues('orgId'),
  ...createEmptyTexts('partybName', 'phoneNum', 'residentType', 'servPackageItems', 'servPackageItemsOther'),
  ...createEmptyTexts('signaTime', 'signingAgencyCode', 'signingContractType', 'signingFamNo'),
  ...createZeroValues('signingFamQuatity'),
  ...createEmptyTexts('signingStatus', 'signingTeamNo', 'signingTeamTele'),
  ...createZeroValues('status'),
  ...createEmptyTexts('tenantId', 'terminReason', 'type', 'updateTime'),
  ...createZeroValues('updateUser', 'validTerm'),
  ...createEmptyTexts('validTermYear'),
}

/** A blank line of a family contract, which applies to one member. */
export const contractItemData = {
  ...createEmptyTexts('birthday'),
  ...createZeroValues('contractorId'),
  ...createEmptyTexts('contractorNo', 'contractorSerNo'),
  ...createZeroValues('createDept'),
  ...createEmptyTexts('createTime'),
  ...createZeroValues('createUser'),
  ...createEmptyTexts('empiId', 'familyNo', 'fsId'),
  ...createZeroValues('id'),
  ...createEmptyTexts('infoNum'),
  ...createZeroValues('isDeleted'),
  ...createEmptyTexts('popClass', 'residentName', 'serverPackageItems', 'sexCode', 'signFlag'),
  ...createZeroValues('status'),
  ...createEmptyTexts('tenantId', 'updateTime'),
  ...createZeroValues('updateUser'),
}

/** A blank personal contract. */
export const personSignData = {
  ...createEmptyTexts(
    'id',
    'no',
    'contractorId',
    'residentName',
    'certNumId',
    'birthday',
    'sex',
    'phone',
    'mobilePhone',
  ),
  /** In years. */
  validTerm: 1,
  ...createEmptyTexts(
    'signaTime',
    'validTermYear',
    'signingTeamNo',
    'contractDocId',
    'contractDoc',
    'signingTeamTele',
  ),
  ...createEmptyTexts(
    'contract',
    'assesDocName',
    'partybName',
    'residentType',
    'serverPackage',
    'contractInfo',
  ),
  ...createEmptyTexts(
    'divisionId',
    'failMsg',
    'dissolTime',
    'empiId',
    'infoNum',
    'isTerminContract',
    'logeTime',
  ),
  ...createEmptyTexts(
    'modStat',
    'residentTypeName',
    'serverPackageName',
    'signingStatus',
    'signingTeam',
    'terminReason',
  ),
}
