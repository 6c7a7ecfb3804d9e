import { lists, texts, zeros } from './blank'

/** A blank contract of a family with its doctor. */
export const contractFormData = {
  ...texts('assesDoc', 'assesDocName', 'certNumId', 'contractDoc', 'contractDocId', 'contractInfo'),
  /** One `contractItemData` for each member. */
  ...lists('contractItemList'),
  ...texts('contractor', 'contractorRel'),
  ...zeros('createDept', 'createId'),
  ...texts('createName', 'createOrg', 'createOrgName', 'createPer', 'createTime'),
  ...zeros('createUser'),
  ...texts('dissolTime', 'dissolver', 'dissolverSigin', 'divisionId', 'empiId', 'failMsg'),
  ...zeros('familyId'),
  ...texts('familyPhone'),
  ...zeros('guardCertNum'),
  ...texts('guardName', 'healthPassNo', 'homeAddress', 'houseNum'),
  ...zeros('id', 'infoNum', 'isDeleted'),
  ...texts('isTerminContract', 'logeTime', 'modStat', 'no'),
  ...zeros('orgId'),
  ...texts('partybName', 'phoneNum', 'residentType', 'servPackageItems', 'servPackageItemsOther'),
  ...texts('signaTime', 'signingAgencyCode', 'signingContractType', 'signingFamNo'),
  ...zeros('signingFamQuatity'),
  ...texts('signingStatus', 'signingTeamNo', 'signingTeamTele'),
  ...zeros('status'),
  ...texts('tenantId', 'terminReason', 'type', 'updateTime'),
  ...zeros('updateUser', 'validTerm'),
  ...texts('validTermYear'),
}

/** A blank member of a family's contract. */
export const contractItemData = {
  ...texts('birthday'),
  ...zeros('contractorId'),
  ...texts('contractorNo', 'contractorSerNo'),
  ...zeros('createDept'),
  ...texts('createTime'),
  ...zeros('createUser'),
  ...texts('empiId', 'familyNo', 'fsId'),
  ...zeros('id'),
  ...texts('infoNum'),
  ...zeros('isDeleted'),
  ...texts('popClass', 'residentName', 'serverPackageItems', 'sexCode', 'signFlag'),
  ...zeros('status'),
  ...texts('tenantId', 'updateTime'),
  ...zeros('updateUser'),
}

/** A blank contract of one resident. */
export const personSignData = {
  ...texts(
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
  /** Years. */
  validTerm: 1,
  ...texts('signaTime', 'validTermYear', 'signingTeamNo', 'contractDocId', 'contractDoc', 'signingTeamTele'),
  ...texts('contract', 'assesDocName', 'partybName', 'residentType', 'serverPackage', 'contractInfo'),
  ...texts('divisionId', 'failMsg', 'dissolTime', 'empiId', 'infoNum', 'isTerminContract', 'logeTime'),
  ...texts(
    'modStat',
    'residentTypeName',
    'serverPackageName',
    'signingStatus',
    'signingTeam',
    'terminReason',
  ),
}
