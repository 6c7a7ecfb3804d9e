import { createEmptyLists, createEmptyTexts, createZeros } from './blank'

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
  ...createZeros('createDept', 'createId'),
  ...createEmptyTexts('createName', 'createOrg', 'createOrgName', 'createPer', 'createTime'),
  ...createZeros('createUser'),
  ...createEmptyTexts('dissolTime', 'dissolver', 'dissolverSigin', 'divisionId', 'empiId', 'failMsg'),
  ...createZeros('familyId'),
  ...createEmptyTexts('familyPhone'),
  ...createZeros('guardCertNum'),
  ...createEmptyTexts('guardName', 'healthPassNo', 'homeAddress', 'houseNum'),
  ...createZeros('id', 'infoNum', 'isDeleted'),
  ...createEmptyTexts('isTerminContract', 'logeTime', 'modStat', 'no'),
  ...createZeros('orgId'),
  ...createEmptyTexts('partybName', 'phoneNum', 'residentType', 'servPackageItems', 'servPackageItemsOther'),
  ...createEmptyTexts('signaTime', 'signingAgencyCode', 'signingContractType', 'signingFamNo'),
  ...createZeros('signingFamQuatity'),
  ...createEmptyTexts('signingStatus', 'signingTeamNo', 'signingTeamTele'),
  ...createZeros('status'),
  ...createEmptyTexts('tenantId', 'terminReason', 'type', 'updateTime'),
  ...createZeros('updateUser', 'validTerm'),
  ...createEmptyTexts('validTermYear'),
}

/** A blank line of a family contract, which applies to one member. */
export const contractItemData = {
  ...createEmptyTexts('birthday'),
  ...createZeros('contractorId'),
  ...createEmptyTexts('contractorNo', 'contractorSerNo'),
  ...createZeros('createDept'),
  ...createEmptyTexts('createTime'),
  ...createZeros('createUser'),
  ...createEmptyTexts('empiId', 'familyNo', 'fsId'),
  ...createZeros('id'),
  ...createEmptyTexts('infoNum'),
  ...createZeros('isDeleted'),
  ...createEmptyTexts('popClass', 'residentName', 'serverPackageItems', 'sexCode', 'signFlag'),
  ...createZeros('status'),
  ...createEmptyTexts('tenantId', 'updateTime'),
  ...createZeros('updateUser'),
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
