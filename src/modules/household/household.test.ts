/*
 * Tests the household module from contracts and members to saving and visit status, against a test
 * platform and a database that are set up before each test. The clock stands at 10 May 2024, and
 * the expected contract terms, quarters and save times follow from that. Most tests build on three
 * members, two of whom share a name, because matching contract lines to the right person is the
 * hardest rule here. The helpers create small contracts and households, which the tests vary by
 * spreading other values over them.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { addModel, editRow, findModel, initTable, openDatabase } from '@/database/connection'
import { FORM_LOST_REASON } from '@/database/recovery'
import type { ValidationRule } from '@/forms/checks'
import { installTestPlatform } from '@/platform/testing'
import {
  type FamilyContract,
  type FamilyMember,
  type Household,
  mapContractLinesToMembers,
  withHouseholdHead,
} from '@/records/household'
import { saveCorrectedName } from '@/records/resident-names'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import { toColumns } from '@/sync/download/to-rows'
import { memberRules } from './checks'
import { createNextContract, replaceContract, validateContractLines } from './contracts/contract'
import { omitDeletedContracts, removeMemberLines, restoreMember } from './contracts/removals'
import { loadFamilyMemberProfileStatus, noArchives } from './members/archives'
import { getAllowedVisitKinds, loadVisitStatusLookup } from './members/visits'
import { saveHousehold } from './save'

/**
 * The ID number ends in a letter, so its lower-case form can show whether a comparison ignores
 * case. The relationship 02 marks the head of the household.
 */
const LI = { residentName: '李秀英', certNumId: '11011919480315012X', infoNum: 'L1', relationship: '02' }
/** Two members with the same name. */
const WANG = { residentName: '王伟', certNumId: '110119197003150158', infoNum: 'W1', relationship: '22' }
/**
 * Only the name is shared with `WANG`. The ID number, archive number and relationship all differ.
 */
const YOUNG_WANG = { ...WANG, certNumId: '110119200503150158', infoNum: 'W2', relationship: '41' }

/**
 * A line holds no ID number, so it can only be matched to a member by archive number, name or
 * order.
 */
const createLine = ({ residentName, infoNum }: typeof LI, serverPackageItems: string) => ({
  ...{ residentName, infoNum, serverPackageItems },
  signFlag: 'y',
})
/**
 * All contracts get the same id and number unless a test overrides them. Tests that must tell
 * contracts apart by id therefore set their own.
 */
const createContract = (
  signaTime: string,
  validTermYear: string,
  ...contractItemList: object[]
): FamilyContract => ({
  ...{ id: 'C1', no: 'JT1', contractor: '李秀英', signaTime, validTermYear },
  contractItemList: contractItemList as FamilyContract['contractItemList'],
})
const createHousehold = (...contractFormList: FamilyContract[]): Household => ({
  ...{ headResidentName: LI.residentName, headCertNum: LI.certNumId, houseNum: 'H1' },
  ...{ divisionId: 'G1', detailAddr: '东岭村1号' },
  familyMemberList: [LI, WANG, YOUNG_WANG],
  contractFormList,
})

beforeEach(async () => {
  // Months count from 0, so 4 is May. Only `Date` is faked: real timers keep running, so
  // asynchronous work that waits for one can't hang.
  vi.useFakeTimers({ now: new Date(2024, 4, 10), toFake: ['Date'] })
  installTestPlatform()
  setActivePinia(createPinia())
  await openDatabase()
  for (const table of ['familyFile', 'profile', 'followUp', 'commonFollowUp']) await initTable(table)
})
// `void` discards the return value, so the hook returns nothing to the test runner.
afterEach(() => void vi.useRealTimers())

// Seen from 10 May 2024, a contract that ends on 1 June is continued from that day, one that ended
// in 2023 is followed by a contract from today, and one that runs until January 2025 allows no new
// contract yet. In the last case, the terminated contract (status 3) ends later but is passed
// over.
it.each<[when: string, earlierContracts: FamilyContract[], expectedStart: string | undefined]>([
  ['today if there is no earlier contract', [], '2024-05-10 00:00:00'],
  [
    'at the end of the last contract',
    [createContract('2023-06-01', '2024-06-01 00:00:00')],
    '2024-06-01 00:00:00',
  ],
  [
    'today if the last contract has ended',
    [createContract('2022-06-01', '2023-06-01')],
    '2024-05-10 00:00:00',
  ],
  ['not at all if the last contract ends next year', [createContract('2024-01-05', '2025-01-05')], undefined],
  [
    'at the end of the last contract that wasn’t terminated',
    [
      { ...createContract('2024-06-01', '2025-06-01'), signingStatus: '3' },
      createContract('2023-06-01', '2024-06-01'),
    ],
    '2024-06-01 00:00:00',
  ],
])('starts a new contract %s', (_, earlierContracts, expectedStart) => {
  const nextContract = createNextContract(createHousehold(...earlierContracts), noArchives)
  expect(nextContract?.signaTime).toBe(expectedStart)
  // The case without a new contract ends here, as there is nothing more to compare.
  if (!nextContract) return
  expect(nextContract).toMatchObject({ contractor: '李秀英', validTerm: '1', houseNum: 'H1' })
  // The earlier contract has the number JT1. The new one must not take it over.
  expect(nextContract).not.toHaveProperty('no')
})

it('assigns contract lines to the right members, even if a name is shared or was corrected', () => {
  const earlierContract = createContract(
    '2022-06-01',
    '2023-06-01',
    createLine(YOUNG_WANG, '4'),
    createLine(WANG, '3'),
  )
  // The name no longer matches the line, but the archive number W1 still does.
  const renamedHousehold = {
    ...createHousehold(earlierContract),
    familyMemberList: [LI, { ...WANG, residentName: '王炜' }, YOUNG_WANG],
  }
  const lines = createNextContract(renamedHousehold, noArchives)!.contractItemList
  // The existing lines keep their order, and a line for the head, who had none, is added at the
  // end. Her services are an empty string, so only her name appears.
  expect(lines.map(({ residentName, serverPackageItems }) => residentName! + serverPackageItems)).toEqual([
    '王伟4',
    '王炜3',
    '李秀英',
  ])
  // The position refers to the members, not to the lines: `WANG` comes first here, although his
  // line is the second. The archive number W1 finds it, and the line with W2 remains.
  const removal = { member: WANG, position: 0, others: [YOUNG_WANG], contracts: [earlierContract] }
  expect(removeMemberLines(removal)[0]!.contractItemList).toMatchObject([{ infoNum: 'W2' }])
  // The lines stay if the removed member was listed twice, or if it was a namesake who hasn't signed.
  for (const member of [{ ...YOUNG_WANG }, { residentName: WANG.residentName }])
    expect(removeMemberLines({ ...removal, member, others: [WANG, YOUNG_WANG] })).toEqual([earlierContract])

  // A member whose archive wasn't uploaded yet has no archive number.
  const memberWithoutArchive = { ...WANG, infoNum: '' }
  // The first line still has W2, which ties it to `YOUNG_WANG`. That leaves the line without a
  // number for the other namesake, although the members are listed in the opposite order.
  const contractOfBoth = createContract(
    '2022-06-01',
    '2023-06-01',
    createLine(YOUNG_WANG, '4'),
    createLine(memberWithoutArchive, '3'),
  )
  const membersByLine = mapContractLinesToMembers(contractOfBoth.contractItemList, [
    memberWithoutArchive,
    YOUNG_WANG,
  ])
  // The map uses the line objects themselves as keys, so a copy of a line wouldn't be found.
  expect(contractOfBoth.contractItemList.map((one) => membersByLine.get(one))).toEqual([
    YOUNG_WANG,
    memberWithoutArchive,
  ])
  const removalWithoutArchive = {
    member: memberWithoutArchive,
    position: 0,
    others: [YOUNG_WANG],
    contracts: [contractOfBoth],
  }
  expect(removeMemberLines(removalWithoutArchive)[0]!.contractItemList).toMatchObject([{ infoNum: 'W2' }])

  // After the first two lines are cut off, only the head's new line is left, and nobody has
  // signed. The second check has a signed line without any services, and its message must name the
  // member.
  expect(validateContractLines(lines.slice(2))).toBe('请至少选择一名家庭成员进行签约')
  expect(validateContractLines([{ residentName: '王伟', signFlag: 'y' }])).toContain('成员【王伟】')
})

it('restores a removed member’s contract lines when the member is added again, except in contracts signed meanwhile', () => {
  const currentContract = {
    ...createContract('2023-06-01', '2024-06-01', createLine(LI, '4'), createLine(WANG, '3')),
    id: '7',
  }
  // This contract has the same id, number and dates as `deletedContract` below. Without
  // `omitDeletedContracts`, it could be taken for the deleted one and receive the removed member's
  // line.
  const newContract = createContract('2024-06-01', '2025-06-01', createLine(LI, '4'))
  const member = { ...WANG, relationship: '12' }
  const deletedContract = createContract('2024-06-01', '2025-06-01', createLine(WANG, '3'))
  const originalRemoval = { member, position: 1, others: [LI], contracts: [deletedContract, currentContract] }
  // Skips the deleted contract, which comes first in the removal. Only the remaining one is passed
  // on as still existing.
  const [, remainingContract] = removeMemberLines(originalRemoval)
  const removal = omitDeletedContracts(originalRemoval, [remainingContract!])
  // The contract's phone number was corrected meanwhile. The correction stays.
  const contractFormList = [newContract, { ...remainingContract!, phoneNum: '139' }]
  const restoredHousehold = {
    familyMemberList: [LI, member],
    contractFormList: [newContract, { ...currentContract, phoneNum: '139' }],
  }
  // The added member is put last, as in a real entry. By default no head is given, so the former
  // relationship stays.
  const restoreAs = (addedMember: FamilyMember, usedRemoval = removal, head = {}) =>
    restoreMember({ ...head, familyMemberList: [LI, addedMember], contractFormList }, usedRemoval)
  // The blank relationship of the new entry doesn't overwrite the former one, 12. The line returns
  // to the second place in the current contract, and `newContract` stays as it is.
  expect(restoreAs({ ...WANG, relationship: '' })).toEqual(restoredHousehold)
  const namesake = { residentName: WANG.residentName }
  // The removed member had an ID number, so a shared name isn't enough, whether the other person
  // has a different number or none. `LI` was in the household all along and doesn't count as
  // added.
  for (const other of [LI, YOUNG_WANG, namesake]) expect(restoreAs(other)).toBeUndefined()
  // A member without an ID number is recognised by name, even if the number is entered later.
  const removalWithoutIdNumber = { ...removal, member: { ...member, certNumId: '' } }
  // Only the contract is compared, because the two entries lead to different ID numbers in the
  // member list.
  for (const readdedMember of [namesake, WANG])
    expect(restoreAs(readdedMember, removalWithoutIdNumber)?.contractFormList[1]).toEqual(
      restoredHousehold.contractFormList[1],
    )
  // The re-added member is now the head, so 02 replaces both the blank entry and the former
  // relationship 12.
  const restoredAsHead = restoreAs({ ...WANG, relationship: '' }, removal, { headCertNum: WANG.certNumId })
  expect(restoredAsHead?.familyMemberList[1]?.relationship).toBe('02')
})

it.each([
  ['whose archives were never uploaded', [WANG, YOUNG_WANG].map((one) => ({ ...one, infoNum: '' }))],
  ['without ID numbers', [WANG, WANG].map(({ residentName }) => ({ residentName }))],
])('removes and restores only the right one of two namesakes %s', (_, namesakes) => {
  // Both lines have the same name and no archive number. They differ only in their services, so
  // nothing but the order links them to the members.
  const lines = ['', '3'].map((services) => createLine({ ...WANG, infoNum: '' }, services))
  const signedContract = createContract('2024-06-01', '2025-06-01', ...lines)
  for (const position of [0, 1]) {
    // With two entries, `1 - position` is the index of the other one: 0 gives 1, and 1 gives 0.
    const [member, other] = [namesakes[position]!, namesakes[1 - position]!]
    const removal = { member, position, others: [other], contracts: [signedContract] }
    const contractFormList = removeMemberLines(removal)
    expect(contractFormList[0]!.contractItemList).toEqual([lines[1 - position]])
    // The namesake who stayed must not be mistaken for the removed member, even though the names
    // are equal.
    expect(restoreMember({ familyMemberList: [other], contractFormList }, removal)).toBeUndefined()
    // The member is added at the end as a new object. For position 0, this also shows that the
    // member and the line both move back to the front.
    expect(restoreMember({ familyMemberList: [other, { ...member }], contractFormList }, removal)).toEqual({
      familyMemberList: namesakes,
      contractFormList: [signedContract],
    })
  }
})

it('copies the last contract without its termination, its former doctor and the deceased head', () => {
  // Only D2 is in the list of doctors. D1, who signed the last contract, therefore counts as a
  // former doctor and isn't copied.
  setCachedConfig('doctorList', [{ doctorNo: 'D2', name: '陈秀兰' }])
  const copiedValues = { signingTeamNo: 'T1', phoneNum: '139', type: '1' }
  // These values must not survive: the address and grid come from the household instead, and the
  // count of signed members starts again at 0.
  const formerAddress = { divisionId: 'G0', homeAddress: '西岭村2号', signingFamQuatity: 3 }
  const terminatedContract = {
    ...formerAddress,
    ...createContract('2023-06-01', '2024-03-01', { ...createLine(WANG, '3'), id: 'L1', contractorId: 'C1' }),
    ...{ ...copiedValues, certNumId: LI.certNumId, infoNum: LI.infoNum, partybName: WANG.residentName },
    ...{ contractDocId: 'D1', contractDoc: '周明慧', assesDoc: 'D1', assesDocName: '周明慧' },
    ...{ isTerminContract: 'y', dissolTime: '2024-03-01', dissolver: '周明慧', dissolverSigin: '周' },
    ...{
      terminReason: '1',
      logeTime: '2023-06-01',
      signingStatus: '3',
      inputter: '周明慧',
      inputterId: 'D1',
    },
    ...{ createId: 1, createPer: 'D1', createName: '周明慧', createUser: '7' },
  }
  const newHead = { headResidentName: WANG.residentName, headCertNum: WANG.certNumId }
  const nextContract = createNextContract(
    { ...createHousehold(terminatedContract), ...newHead, familyMemberList: [WANG] },
    noArchives,
  )
  // The former head is no longer a member, so the contractor fields are emptied, while party B
  // stays. The ids become 0 because the copy is a new contract. The term is one year from today.
  // `toEqual` ignores properties that are undefined, so dropped values may be either absent or
  // undefined.
  expect(nextContract).toEqual({
    ...{ ...copiedValues, id: 0, houseNum: 'H1', contractor: '', certNumId: '', infoNum: '' },
    ...{ partybName: WANG.residentName, divisionId: 'G1', homeAddress: '东岭村1号', signingFamQuatity: 0 },
    contractItemList: [{ ...createLine(WANG, '3'), id: 0, contractorId: 0, popClass: '', popClassName: '' }],
    ...{ validTerm: '1', signaTime: '2024-05-10 00:00:00', validTermYear: '2025-05-10 00:00:00' },
  })

  // The server may still list the deceased head in the last contract. He must not sign the next one.
  const contractWithFormerHead = {
    ...terminatedContract,
    contractItemList: [createLine(LI, '4'), createLine(WANG, '3')],
  }
  const renewedContract = createNextContract(
    { ...createHousehold(contractWithFormerHead), ...newHead, familyMemberList: [WANG] },
    noArchives,
  )!
  // Both lines were signed in the last contract. The former head's line is kept but switched to n.
  expect(renewedContract.contractItemList.map(({ signFlag }) => signFlag)).toEqual(['n', 'y'])

  // Here only party B is unknown, so the contractor stays.
  const contractWithUnknownPartyB = { ...terminatedContract, contractDocId: 'D2', partybName: '孙丽萍' }
  // Contractor and party B are checked separately: the unknown name is emptied without affecting
  // the other. The doctor D2 is in the list and stays.
  expect(createNextContract(createHousehold(contractWithUnknownPartyB), noArchives)).toMatchObject({
    ...{ contractor: LI.residentName, certNumId: LI.certNumId, infoNum: LI.infoNum },
    ...{ partybName: '', contractDocId: 'D2' },
  })

  // The last contract names the son, but with the ID number of the former contractor.
  const contractWithWrongNumber = { ...terminatedContract, contractor: WANG.residentName }
  const householdOfTwo = { ...createHousehold(contractWithWrongNumber), familyMemberList: [LI, WANG] }
  // The name decides, and the ID and archive numbers are then taken from the member with that
  // name.
  expect(createNextContract(householdOfTwo, noArchives)).toMatchObject({
    ...{ contractor: WANG.residentName, certNumId: WANG.certNumId, infoNum: WANG.infoNum },
  })
})

// The contract has 131 and 132, the household 137 and the archive 139. An archive from the day
// before the signing leaves the contract's numbers in place, while one from the day after brings
// in 137 and 139.
it.each([
  ['2023-05-31', { familyPhone: '131', phoneNum: '132' }],
  ['2023-06-02', { familyPhone: '137', phoneNum: '139' }],
])(
  'prefills the newer telephone numbers: from the contract of 2023-06-01, or from an archive of %s',
  (day, numbers) => {
    const lastContract = {
      ...createContract('2023-06-01', '2024-06-01'),
      familyPhone: '131',
      phoneNum: '132',
    }
    const archives = { ...noArchives, archiveOf: () => ({ phoneNum: '139', lastTime: Date.parse(day) }) }
    expect(
      createNextContract({ ...createHousehold(lastContract), familyPhone: '137' }, archives),
    ).toMatchObject(numbers)
  },
)

// The archive is newer than the last contract, which would normally favour the household's number.
// But 137 already appears in the earlier contract and was replaced by 131 at the last signing, so
// it counts as outdated.
it('keeps the telephone number from the last signing if the household still has an older one', () => {
  const lastContract = { ...createContract('2023-06-01', '2024-06-01'), familyPhone: '131' }
  const earlierContract = { ...createContract('2022-06-01', '2023-06-01'), familyPhone: '137' }
  const archives = { ...noArchives, archiveOf: () => ({ lastTime: Date.parse('2023-06-02') }) }
  const nextContract = createNextContract(
    { ...createHousehold(earlierContract, lastContract), familyPhone: '137' },
    archives,
  )
  expect(nextContract).toMatchObject({ familyPhone: '131' })
})

// The dates are equal, so only the status can decide. The terminated contract is listed first, so
// simply taking the first one would give 138.
it('copies the valid contract into the next one, not the terminated one of the same day', () => {
  const day = ['2023-06-01', '2024-06-01'] as const
  const terminatedContract = { ...createContract(...day), signingStatus: '3', phoneNum: '138' }
  const validContract = { ...createContract(...day), signingStatus: '2', phoneNum: '139' }
  expect(createNextContract(createHousehold(terminatedContract, validContract), noArchives)).toMatchObject({
    phoneNum: '139',
  })
})

it('uses the corrected name of the head in the next contract', () => {
  saveCorrectedName(LI.certNumId, '李秀因', LI.residentName)
  const misspeltNames = { contractor: '李秀因', partybName: '李秀因' }
  // The correction must also work for a contract without an ID number. In that case, the head's
  // number is filled in as well.
  for (const certNumId of [LI.certNumId, '']) {
    const lastContract = { ...createContract('2022-06-01', '2023-06-01'), ...misspeltNames, certNumId }
    expect(createNextContract(createHousehold(lastContract), noArchives)).toMatchObject({
      ...{ contractor: LI.residentName, partybName: LI.residentName, certNumId: LI.certNumId },
    })
  }
})

it('omits services from a new contract if no package contains them any more', () => {
  // Service 3 is the only one that a package still offers, so 9 has to go. The codes are separated
  // by commas and the names by line breaks, in the same order: 9,3 becomes 3, and its name is the
  // second one.
  const hdoctorSerItemList = [{ serNo: '3', servItemName: '健康咨询' }]
  setCachedConfig('serviceData', { ccspList: [{ popClass: '00', popClassName: '', hdoctorSerItemList }] })
  const serviceNames = { serverPackageItemNames: '旧项目\n健康咨询' }
  const lastContract = createContract(
    '2022-06-01',
    '2023-06-01',
    { ...createLine(LI, '9,3'), ...serviceNames },
    createLine(WANG, '9'),
  )
  const lines = createNextContract(createHousehold(lastContract), noArchives)!.contractItemList
  // The empty object accepts any content, but the array must still have three lines.
  expect(lines).toMatchObject([
    { serverPackageItems: '3', serverPackageItemNames: '健康咨询' },
    { serverPackageItems: '', serverPackageItemNames: '' },
    {},
  ])
  // `WANG` loses his only service but remains marked as signing. The check catches this, so the
  // doctor has to choose services again.
  expect(validateContractLines(lines)).toBe('成员【王伟】已开启签约，但尚未选择服务包')
})

it('corrects the opened contract, even if a synchronisation has changed its position and given it a number', () => {
  const openedContract = {
    ...createContract('2024-05-10', '2025-05-10', { ...createLine(LI, '3'), id: 0 }),
    id: 0,
    no: '',
  }
  // This contract also has the id 0 and no number, and it comes first. Neither the id nor the
  // position can identify the opened contract, so the other values have to.
  const colleaguesContract = { ...createContract('2024-05-09', '2025-05-09'), id: 0, no: '' }
  const serverValues = { id: 'C2', no: 'JT2', contractItemList: [{ ...createLine(LI, '3'), id: 'L2' }] }
  const correctedContract = {
    ...openedContract,
    phoneNum: '138',
    contractItemList: [{ ...createLine(LI, '4'), id: 0 }],
  }
  // The server's id, number and line id are kept, while the telephone number and the services come
  // from the correction. The colleague's contract doesn't change.
  expect(
    replaceContract(
      [colleaguesContract, { ...openedContract, ...serverValues }],
      correctedContract,
      openedContract,
    ),
  ).toEqual([
    colleaguesContract,
    { ...correctedContract, ...serverValues, contractItemList: [{ ...createLine(LI, '4'), id: 'L2' }] },
  ])
})

it('resets the upload status only if a value that the server’s lists show has changed', async () => {
  // A new household has no earlier version, so both versions to compare with are empty.
  const emptyVersions = { read: {}, shown: {} }
  const { id, record: firstRecord } = await saveHousehold({
    ...emptyVersions,
    now: { ...createHousehold(), houseNum: '' },
  })
  // The page needs this time to compare the household with the last contract.
  expect(firstRecord.handeTime).toContain('2024-05-10')
  const readRow = async () =>
    (await findModel<{ uploadStatus: string; data: string }>('familyFile', 'true'))[0]!
  // The household was uploaded meanwhile.
  const uploadedRecord = {
    ...firstRecord,
    id: '1234567890123456789',
    houseNum: 'H9',
    updateTime: '2030-01-01 00:00:00',
  }
  // Writes to the row directly, bypassing `saveHousehold`, to imitate an upload. The record's
  // 19-digit id is a string because a JavaScript number can't hold it exactly.
  await editRow('familyFile', id, {
    uploadStatus: '已上传',
    houseNum: 'H9',
    data: JSON.stringify(uploadedRecord),
  })

  // Both earlier versions are the uploaded record, so just the values that a call changes in `now`
  // count as edits.
  const save = (now: StoredRecord, rowId = id) =>
    saveHousehold({ id: rowId, read: uploadedRecord, shown: uploadedRecord, now })
  // The fuel type isn't shown in the server's lists, so the row stays marked as uploaded, although
  // the record itself is updated.
  await save({ ...uploadedRecord, fuelType: '3' })
  expect(await readRow()).toMatchObject({ uploadStatus: '已上传' })
  const record = parseRecord((await readRow()).data)!
  expect(record).toMatchObject({ id: '1234567890123456789', houseNum: 'H9', fuelType: '3' })
  // The device's clock is years behind the server's time here. The save time is still set one
  // second after it, so the edit counts as the newer version.
  expect(record.handeTime).toBe('2030-01-01 00:00:01')

  // Saving a refused household without changes keeps the reason.
  await editRow('familyFile', id, { uploadStatus: '上传失败', reason: '日期有误' })
  await save(uploadedRecord)
  expect(await readRow()).toMatchObject({ uploadStatus: '上传失败', reason: '日期有误' })
  // After a refused upload, even a value outside the lists resets the status, and the old reason
  // is cleared.
  await save({ ...uploadedRecord, fuelType: '4' })
  expect(await readRow()).toMatchObject({ uploadStatus: '未上传', reason: '' })

  await editRow('familyFile', id, { uploadStatus: '已上传' })
  await save({ ...uploadedRecord, familyPhone: '139' })
  expect(await readRow()).toMatchObject({ uploadStatus: '未上传', itemId: '1234567890123456789' })

  // The household was recovered from the journal, but the record in `data` was lost.
  await editRow('familyFile', id, { reason: FORM_LOST_REASON })
  // The telephone number was already saved above, yet the status is reset and the reason removed,
  // because the stored record has to be replaced.
  await save({ ...uploadedRecord, familyPhone: '139' })
  expect(await readRow()).toMatchObject({ uploadStatus: '未上传', reason: '' })
  // No row has this id. Saving must fail with a message instead of losing the input silently.
  await expect(save(uploadedRecord, id + 1)).rejects.toThrow('已删除或不存在')
})

it('rejects duplicate members', () => {
  // The lower-case x still counts as the same number. An empty number is never a duplicate, so
  // several members without one are allowed.
  const { fails } = memberRules([LI, WANG]).certNumId as ValidationRule
  expect([fails(LI.certNumId.toLowerCase()), fails(YOUNG_WANG.certNumId), fails('')]).toEqual([
    true,
    false,
    false,
  ])
  // The second argument is the member being corrected. His own number is accepted, but another
  // member's isn't.
  const correctionRule = memberRules([LI, WANG], WANG).certNumId as ValidationRule
  expect([correctionRule.fails(WANG.certNumId), correctionRule.fails(LI.certNumId)]).toEqual([false, true])
})

// The former head's relationship is emptied, as 02 no longer applies and the new one isn't known.
// In the last case, no member has the number, so nobody is marked as the head.
it.each([
  { head: WANG, relations: ['', '02', '41'] },
  { head: LI, relations: ['02', '22', '41'] },
  { head: { certNumId: '110119194803150158' }, relations: ['', '22', '41'] },
])('marks only the new head as the head of the household', ({ head, relations }) => {
  const { familyMemberList } = createHousehold()
  const members = withHouseholdHead(familyMemberList, head.certNumId)
  expect(members.map(({ relationship }) => relationship)).toEqual(relations)
  // With the original list as the third argument, switching back to the first head also restores
  // the relationships that were overwritten, such as 22 for `WANG`.
  expect(withHouseholdHead(members, LI.certNumId, familyMemberList)).toEqual(familyMemberList)
})

// The quarter began on 1 April. A completed visit counts only within it, and a missed one (2)
// doesn't cancel it. The end of care (3) also applies from earlier quarters, until a later visit
// shows that care has resumed.
it.each<[what: string, visits: [month: number, visitEffect: string][], status: string | undefined]>([
  ['was missed', [[4, '2']], undefined],
  [
    'was missed after an earlier visit',
    [
      [4, '1'],
      [5, '2'],
    ],
    '已随访',
  ],
  [
    'died before the quarter began',
    [
      [1, '1'],
      [2, '3'],
    ],
    '已终止管理',
  ],
  [
    'is followed up again after care had ended',
    [
      [1, '3'],
      [2, '1'],
    ],
    undefined,
  ],
])('returns the visit status of a member who %s', async (_, visits, status) => {
  const visit = { certNumId: WANG.certNumId.toLowerCase(), type: 2 }
  const rows = visits.map(([month, visitEffect], i) => ({
    ...{ id: i + 1, ...visit, followupDate: Date.UTC(2024, month - 1, 2) },
    data: JSON.stringify({ visitEffect }),
  }))
  // The extra row belongs to another kind of visit and has truncated JSON. It must neither stop
  // the lookup nor affect the diabetes status.
  await addModel('followUp', [...rows, { id: 9, ...visit, type: 1, followupDate: 1, data: '{"visitEff' }])
  expect((await loadVisitStatusLookup([WANG]))(WANG, 'diabetes')).toBe(status)
})

it('ignores visits without a date when it determines the visit status', async () => {
  const visit = {
    ...toColumns('commonFollowUp', { certNumId: WANG.certNumId, followupDate: null }),
    data: '{}',
  }
  await addModel('commonFollowUp', { id: 1, ...visit })
  expect((await loadVisitStatusLookup([WANG]))(WANG, 'general')).toBeUndefined()
  // This date is one millisecond after the start of 1970. However old the visit is, it determines
  // the status, as the undated one doesn't count.
  await addModel('commonFollowUp', { id: 2, ...visit, followupDate: 1, data: '{"visitEffect":"3"}' })
  expect((await loadVisitStatusLookup([WANG]))(WANG, 'general')).toBe('已终止管理')
})

it('finds this quarter’s visits, the kinds of visits that a member needs, and missing or deleted archives', async () => {
  const visit = { certNumId: WANG.certNumId, type: 1 }
  // Months count from 0, so this is 1 April, the first day of the quarter. The other visit, on 30
  // March, falls just before it.
  await addModel('followUp', { id: 1, ...visit, followupDate: Date.UTC(2024, 3, 1) })
  await addModel('followUp', {
    id: 2,
    ...visit,
    certNumId: LI.certNumId,
    followupDate: Date.UTC(2024, 2, 30),
  })
  const getVisitStatus = await loadVisitStatusLookup([LI, WANG])
  // A visit of type 1 counts for hypertension only, so the same member has no diabetes status.
  expect([
    getVisitStatus(WANG, 'hypertension'),
    getVisitStatus(WANG, 'diabetes'),
    getVisitStatus(LI, 'hypertension'),
  ]).toEqual(['已随访', undefined, undefined])
  // The codes may be separated by a comma and a space. Without a code for hypertension or
  // diabetes, the general visit remains.
  expect([getAllowedVisitKinds('05, 06'), getAllowedVisitKinds('15'), getAllowedVisitKinds('')]).toEqual([
    ['hypertension', 'diabetes'],
    ['general'],
    ['general'],
  ])

  const archive = { certNumId: LI.certNumId.toLowerCase(), infoNum: 'L1', specPopClass: '05' }
  await addModel('profile', { id: 1, ...archive, is_deleted: 1, data: '{}' })
  const archives = await loadFamilyMemberProfileStatus([LI, WANG])
  // The archive is found despite the lower-case ID number. A deleted archive is distinguished from
  // a missing one, and its data stays available through `archiveOf`.
  expect([archives.stateOf(LI), archives.stateOf(WANG)]).toEqual(['deleted', 'missing'])
  expect(archives.archiveOf(LI)).toMatchObject({ specPopClass: '05' })
})
