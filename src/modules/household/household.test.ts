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
  mapLinesToMembers,
  setHouseholdHead,
} from '@/records/household'
import { saveCorrectedName } from '@/records/people'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { toColumns } from '@/sync/download/to-rows'
import { memberRules } from './checks'
import { createNextContract, replaceContract, validateContractLines } from './contracts/contract'
import { omitDeletedContracts, removeMemberLines, restoreMember } from './contracts/removals'
import { loadFamilyMemberProfileStatus, noArchives } from './members/archives'
import { getAllowedVisitKinds, loadVisitStatus } from './members/visits'
import { saveHousehold } from './save'

const LI = { residentName: '李秀英', certNumId: '11011919480315012X', infoNum: 'L1', relationship: '02' }
/** Two people of one name. */
const WANG = { residentName: '王伟', certNumId: '110119197003150158', infoNum: 'W1', relationship: '22' }
const YOUNG_WANG = { ...WANG, certNumId: '110119200503150158', infoNum: 'W2', relationship: '41' }

const line = ({ residentName, infoNum }: typeof LI, serverPackageItems: string) => ({
  ...{ residentName, infoNum, serverPackageItems },
  signFlag: 'y',
})
const contract = (
  signaTime: string,
  validTermYear: string,
  ...contractItemList: object[]
): FamilyContract => ({
  ...{ id: 'C1', no: 'JT1', contractor: '李秀英', signaTime, validTermYear },
  contractItemList: contractItemList as FamilyContract['contractItemList'],
})
const household = (...contractFormList: FamilyContract[]): Household => ({
  ...{ headResidentName: LI.residentName, headCertNum: LI.certNumId, houseNum: 'H1' },
  ...{ divisionId: 'G1', detailAddr: '东岭村1号' },
  familyMemberList: [LI, WANG, YOUNG_WANG],
  contractFormList,
})

beforeEach(async () => {
  vi.useFakeTimers({ now: new Date(2024, 4, 10), toFake: ['Date'] })
  installTestPlatform()
  setActivePinia(createPinia())
  await openDatabase()
  for (const table of ['familyFile', 'profile', 'followUp', 'commonFollowUp']) await initTable(table)
})
afterEach(() => void vi.useRealTimers())

it.each<[what: string, latest: FamilyContract[], start: string | undefined]>([
  ['without an earlier one begins today', [], '2024-05-10 00:00:00'],
  ['begins where the last one ends', [contract('2023-06-01', '2024-06-01 00:00:00')], '2024-06-01 00:00:00'],
  ['begins today after one that has ended', [contract('2022-06-01', '2023-06-01')], '2024-05-10 00:00:00'],
  ['waits while the last one runs into next year', [contract('2024-01-05', '2025-01-05')], undefined],
  [
    'begins where the last one ends that was not terminated',
    [{ ...contract('2024-06-01', '2025-06-01'), signingStatus: '3' }, contract('2023-06-01', '2024-06-01')],
    '2024-06-01 00:00:00',
  ],
])('a new contract %s', (_, latest, start) => {
  const next = createNextContract(household(...latest), noArchives)
  expect(next?.signaTime).toBe(start)
  if (!next) return
  expect(next).toMatchObject({ contractor: '李秀英', validTerm: '1', houseNum: 'H1' })
  expect(next).not.toHaveProperty('no')
})

it('leaves each member their own line, namesakes and corrected names included', () => {
  const earlier = contract('2022-06-01', '2023-06-01', line(YOUNG_WANG, '4'), line(WANG, '3'))
  const renamed = {
    ...household(earlier),
    familyMemberList: [LI, { ...WANG, residentName: '王炜' }, YOUNG_WANG],
  }
  const lines = createNextContract(renamed, noArchives)!.contractItemList
  expect(lines.map(({ residentName, serverPackageItems }) => residentName! + serverPackageItems)).toEqual([
    '王伟4',
    '王炜3',
    '李秀英',
  ])
  const removal = { member: WANG, position: 0, others: [YOUNG_WANG], contracts: [earlier] }
  expect(removeMemberLines(removal)[0]!.contractItemList).toMatchObject([{ infoNum: 'W2' }])
  // Whoever is listed twice stays, and so does a namesake who has signed nothing.
  for (const member of [{ ...YOUNG_WANG }, { residentName: WANG.residentName }])
    expect(removeMemberLines({ ...removal, member, others: [WANG, YOUNG_WANG] })).toEqual([earlier])

  // One whose archive wasn't uploaded yet has no number.
  const unfiled = { ...WANG, infoNum: '' }
  const both = contract('2022-06-01', '2023-06-01', line(YOUNG_WANG, '4'), line(unfiled, '3'))
  const owners = mapLinesToMembers(both.contractItemList, [unfiled, YOUNG_WANG])
  expect(both.contractItemList.map((one) => owners.get(one))).toEqual([YOUNG_WANG, unfiled])
  const unfiledLeft = { member: unfiled, position: 0, others: [YOUNG_WANG], contracts: [both] }
  expect(removeMemberLines(unfiledLeft)[0]!.contractItemList).toMatchObject([{ infoNum: 'W2' }])

  expect(validateContractLines(lines.slice(2))).toBe('请至少选择一名家庭成员进行签约')
  expect(validateContractLines([{ residentName: '王伟', signFlag: 'y' }])).toContain('成员【王伟】')
})

it('gives a member who was taken out by mistake all back, but nothing in what was signed since', () => {
  const running = { ...contract('2023-06-01', '2024-06-01', line(LI, '4'), line(WANG, '3')), id: '7' }
  const signed = contract('2024-06-01', '2025-06-01', line(LI, '4'))
  const member = { ...WANG, relationship: '12' }
  const deleted = contract('2024-06-01', '2025-06-01', line(WANG, '3'))
  const removed = { member, position: 1, others: [LI], contracts: [deleted, running] }
  const [, left] = removeMemberLines(removed)
  const removal = omitDeletedContracts(removed, [left!])
  // What was corrected meanwhile stays so.
  const contractFormList = [signed, { ...left!, phoneNum: '139' }]
  const back = { familyMemberList: [LI, member], contractFormList: [signed, { ...running, phoneNum: '139' }] }
  const add = (one: FamilyMember, from = removal, head = {}) =>
    restoreMember({ ...head, familyMemberList: [LI, one], contractFormList }, from)
  expect(add({ ...WANG, relationship: '' })).toEqual(back)
  const namesake = { residentName: WANG.residentName }
  for (const other of [LI, YOUNG_WANG, namesake]) expect(add(other)).toBeUndefined()
  // Who had no number is known by the name, and gets one later.
  const unnumbered = { ...removal, member: { ...member, certNumId: '' } }
  for (const again of [namesake, WANG])
    expect(add(again, unnumbered)?.contractFormList[1]).toEqual(back.contractFormList[1])
  const asHead = add({ ...WANG, relationship: '' }, removal, { headCertNum: WANG.certNumId })
  expect(asHead?.familyMemberList[1]?.relationship).toBe('02')
})

it.each([
  ['whose archives were never uploaded', [WANG, YOUNG_WANG].map((one) => ({ ...one, infoNum: '' }))],
  ['without ID numbers', [WANG, WANG].map(({ residentName }) => ({ residentName }))],
])('takes one of two namesakes %s out of a contract, and back in, without touching the other', (_, both) => {
  const lines = ['', '3'].map((services) => line({ ...WANG, infoNum: '' }, services))
  const signed = contract('2024-06-01', '2025-06-01', ...lines)
  for (const position of [0, 1]) {
    const [member, other] = [both[position]!, both[1 - position]!]
    const removal = { member, position, others: [other], contracts: [signed] }
    const contractFormList = removeMemberLines(removal)
    expect(contractFormList[0]!.contractItemList).toEqual([lines[1 - position]])
    expect(restoreMember({ familyMemberList: [other], contractFormList }, removal)).toBeUndefined()
    expect(restoreMember({ familyMemberList: [other, { ...member }], contractFormList }, removal)).toEqual({
      familyMemberList: both,
      contractFormList: [signed],
    })
  }
})

it('leaves how the last contract was made and ended, its doctor and its dead head out of the next one', () => {
  setCachedConfig('doctorList', [{ doctorNo: 'D2', name: '陈秀兰' }])
  const kept = { signingTeamNo: 'T1', phoneNum: '139', type: '1' }
  const former = { divisionId: 'G0', homeAddress: '西岭村2号', signingFamQuatity: 3 }
  const ended = {
    ...former,
    ...contract('2023-06-01', '2024-03-01', { ...line(WANG, '3'), id: 'L1', contractorId: 'C1' }),
    ...{ ...kept, certNumId: LI.certNumId, infoNum: LI.infoNum, partybName: WANG.residentName },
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
  const widowed = { headResidentName: WANG.residentName, headCertNum: WANG.certNumId }
  const next = createNextContract({ ...household(ended), ...widowed, familyMemberList: [WANG] }, noArchives)
  expect(next).toEqual({
    ...{ ...kept, id: 0, houseNum: 'H1', contractor: '', certNumId: '', infoNum: '' },
    ...{ partybName: WANG.residentName, divisionId: 'G1', homeAddress: '东岭村1号', signingFamQuatity: 0 },
    contractItemList: [{ ...line(WANG, '3'), id: 0, contractorId: 0, popClass: '', popClassName: '' }],
    ...{ validTerm: '1', signaTime: '2024-05-10 00:00:00', validTermYear: '2025-05-10 00:00:00' },
  })

  // The server may still list him in the last contract, and he signs nothing any more.
  const listed = { ...ended, contractItemList: [line(LI, '4'), line(WANG, '3')] }
  const renewed = createNextContract(
    { ...household(listed), ...widowed, familyMemberList: [WANG] },
    noArchives,
  )!
  expect(renewed.contractItemList.map(({ signFlag }) => signFlag)).toEqual(['n', 'y'])

  // Each of the two is judged alone.
  const byOthers = { ...ended, contractDocId: 'D2', partybName: '孙丽萍' }
  expect(createNextContract(household(byOthers), noArchives)).toMatchObject({
    ...{ contractor: LI.residentName, certNumId: LI.certNumId, infoNum: LI.infoNum },
    ...{ partybName: '', contractDocId: 'D2' },
  })

  // The last one names the son beside the numbers of whoever has signed before him.
  const byAnother = { ...ended, contractor: WANG.residentName }
  const alone = { ...household(byAnother), familyMemberList: [LI, WANG] }
  expect(createNextContract(alone, noArchives)).toMatchObject({
    ...{ contractor: WANG.residentName, certNumId: WANG.certNumId, infoNum: WANG.infoNum },
  })
})

it.each([
  ['2023-05-31', { familyPhone: '131', phoneNum: '132' }],
  ['2023-06-02', { familyPhone: '137', phoneNum: '139' }],
])('begins a new contract with the later telephone numbers, corrected on %s', (day, numbers) => {
  const last = { ...contract('2023-06-01', '2024-06-01'), familyPhone: '131', phoneNum: '132' }
  const archives = { ...noArchives, archiveOf: () => ({ phoneNum: '139', lastTime: Date.parse(day) }) }
  expect(createNextContract({ ...household(last), familyPhone: '137' }, archives)).toMatchObject(numbers)
})

it('keeps the telephone number that was told when signing, whatever else was corrected since', () => {
  const last = { ...contract('2023-06-01', '2024-06-01'), familyPhone: '131' }
  const before = { ...contract('2022-06-01', '2023-06-01'), familyPhone: '137' }
  const archives = { ...noArchives, archiveOf: () => ({ lastTime: Date.parse('2023-06-02') }) }
  const next = createNextContract({ ...household(before, last), familyPhone: '137' }, archives)
  expect(next).toMatchObject({ familyPhone: '131' })
})

it('begins like the contract that holds, not like the terminated one of that day', () => {
  const day = ['2023-06-01', '2024-06-01'] as const
  const terminated = { ...contract(...day), signingStatus: '3', phoneNum: '138' }
  const signedAnew = { ...contract(...day), signingStatus: '2', phoneNum: '139' }
  expect(createNextContract(household(terminated, signedAnew), noArchives)).toMatchObject({ phoneNum: '139' })
})

it('lets the head sign again under the name that was corrected since', () => {
  saveCorrectedName(LI.certNumId, '李秀因', LI.residentName)
  const misspelt = { contractor: '李秀因', partybName: '李秀因' }
  for (const certNumId of [LI.certNumId, '']) {
    const last = { ...contract('2022-06-01', '2023-06-01'), ...misspelt, certNumId }
    expect(createNextContract(household(last), noArchives)).toMatchObject({
      ...{ contractor: LI.residentName, partybName: LI.residentName, certNumId: LI.certNumId },
    })
  }
})

it('promises nobody anew what no package has any more', () => {
  const hdoctorSerItemList = [{ serNo: '3', servItemName: '健康咨询' }]
  setCachedConfig('serviceData', { ccspList: [{ popClass: '00', popClassName: '', hdoctorSerItemList }] })
  const named = { serverPackageItemNames: '旧项目\n健康咨询' }
  const last = contract('2022-06-01', '2023-06-01', { ...line(LI, '9,3'), ...named }, line(WANG, '9'))
  const lines = createNextContract(household(last), noArchives)!.contractItemList
  expect(lines).toMatchObject([
    { serverPackageItems: '3', serverPackageItemNames: '健康咨询' },
    { serverPackageItems: '', serverPackageItemNames: '' },
    {},
  ])
  expect(validateContractLines(lines)).toBe('成员【王伟】已开启签约，但尚未选择服务包')
})

it('corrects the contract that was opened, though a synchronisation has moved and numbered it since', () => {
  const signed = { ...contract('2024-05-10', '2025-05-10', { ...line(LI, '3'), id: 0 }), id: 0, no: '' }
  const colleagues = { ...contract('2024-05-09', '2025-05-09'), id: 0, no: '' }
  const numbered = { id: 'C2', no: 'JT2', contractItemList: [{ ...line(LI, '3'), id: 'L2' }] }
  const corrected = { ...signed, phoneNum: '138', contractItemList: [{ ...line(LI, '4'), id: 0 }] }
  expect(replaceContract([colleagues, { ...signed, ...numbered }], corrected, signed)).toEqual([
    colleagues,
    { ...corrected, ...numbered, contractItemList: [{ ...line(LI, '4'), id: 'L2' }] },
  ])
})

it('waits for its upload again only when what the server lists has changed', async () => {
  const blank = { read: {}, shown: {} }
  const { id, record: first } = await saveHousehold({ ...blank, now: { ...household(), houseNum: '' } })
  // The page that goes on with it can tell that it is later than the last contract.
  expect(first.handeTime).toContain('2024-05-10')
  const stored = async () =>
    (await findModel<{ uploadStatus: string; data: string }>('familyFile', 'true'))[0]!
  // Taken in by the server meanwhile.
  const sent = { ...first, id: '1234567890123456789', houseNum: 'H9', updateTime: '2030-01-01 00:00:00' }
  await editRow('familyFile', id, { uploadStatus: '已上传', houseNum: 'H9', data: JSON.stringify(sent) })

  const save = (now: StoredRecord, row = id) => saveHousehold({ id: row, read: sent, shown: sent, now })
  await save({ ...sent, fuelType: '3' })
  expect(await stored()).toMatchObject({ uploadStatus: '已上传' })
  const record = parseRecord((await stored()).data)!
  expect(record).toMatchObject({ id: '1234567890123456789', houseNum: 'H9', fuelType: '3' })
  expect(record.handeTime).toBe('2030-01-01 00:00:01')

  // Who only looks at a refused one leaves the reason in sight.
  await editRow('familyFile', id, { uploadStatus: '上传失败', reason: '日期有误' })
  await save(sent)
  expect(await stored()).toMatchObject({ uploadStatus: '上传失败', reason: '日期有误' })
  await save({ ...sent, fuelType: '4' })
  expect(await stored()).toMatchObject({ uploadStatus: '未上传', reason: '' })

  await editRow('familyFile', id, { uploadStatus: '已上传' })
  await save({ ...sent, familyPhone: '139' })
  expect(await stored()).toMatchObject({ uploadStatus: '未上传', itemId: '1234567890123456789' })

  // Back from the journal without its people, whose names were in the row.
  await editRow('familyFile', id, { reason: FORM_LOST_REASON })
  await save({ ...sent, familyPhone: '139' })
  expect(await stored()).toMatchObject({ uploadStatus: '未上传', reason: '' })
  await expect(save(sent, id + 1)).rejects.toThrow('已删除或不存在')
})

it('has nobody as a member twice', () => {
  const { fails } = memberRules([LI, WANG]).certNumId as ValidationRule
  expect([fails(LI.certNumId.toLowerCase()), fails(YOUNG_WANG.certNumId), fails('')]).toEqual([
    true,
    false,
    false,
  ])
  const corrected = memberRules([LI, WANG], WANG).certNumId as ValidationRule
  expect([corrected.fails(WANG.certNumId), corrected.fails(LI.certNumId)]).toEqual([false, true])
})

it.each([
  { head: WANG, relations: ['', '02', '41'] },
  { head: LI, relations: ['02', '22', '41'] },
  { head: { certNumId: '110119194803150158' }, relations: ['', '22', '41'] },
])('marks nobody but the head as such', ({ head, relations }) => {
  const { familyMemberList } = household()
  const members = setHouseholdHead(familyMemberList, head.certNumId)
  expect(members.map(({ relationship }) => relationship)).toEqual(relations)
  expect(setHouseholdHead(members, LI.certNumId, familyMemberList)).toEqual(familyMemberList)
})

it.each<[what: string, visits: [month: number, visitEffect: string][], status: string | undefined]>([
  ['was missed', [[4, '2']], undefined],
  [
    'was missed after they had been met',
    [
      [4, '1'],
      [5, '2'],
    ],
    '已随访',
  ],
  [
    'has died before the quarter began',
    [
      [1, '1'],
      [2, '3'],
    ],
    '已终止管理',
  ],
  [
    'was taken on again',
    [
      [1, '3'],
      [2, '1'],
    ],
    undefined,
  ],
])('says of a member who %s what is left to do', async (_, visits, status) => {
  const visit = { certNumId: WANG.certNumId.toLowerCase(), type: 2 }
  const rows = visits.map(([month, visitEffect], i) => ({
    ...{ id: i + 1, ...visit, followupDate: Date.UTC(2024, month - 1, 2) },
    data: JSON.stringify({ visitEffect }),
  }))
  await addModel('followUp', [...rows, { id: 9, ...visit, type: 1, followupDate: 1, data: '{"visitEff' }])
  expect((await loadVisitStatus([WANG]))(WANG, 'diabetes')).toBe(status)
})

it('takes no visit without a day for one of this quarter', async () => {
  const visit = {
    ...toColumns('commonFollowUp', { certNumId: WANG.certNumId, followupDate: null }),
    data: '{}',
  }
  await addModel('commonFollowUp', { id: 1, ...visit })
  expect((await loadVisitStatus([WANG]))(WANG, 'general')).toBeUndefined()
  await addModel('commonFollowUp', { id: 2, ...visit, followupDate: 1, data: '{"visitEffect":"3"}' })
  expect((await loadVisitStatus([WANG]))(WANG, 'general')).toBe('已终止管理')
})

it('knows who is still to be visited this quarter, and whose archive is gone', async () => {
  const visit = { certNumId: WANG.certNumId, type: 1 }
  await addModel('followUp', { id: 1, ...visit, followupDate: Date.UTC(2024, 3, 1) })
  await addModel('followUp', {
    id: 2,
    ...visit,
    certNumId: LI.certNumId,
    followupDate: Date.UTC(2024, 2, 30),
  })
  const statusOf = await loadVisitStatus([LI, WANG])
  expect([statusOf(WANG, 'hypertension'), statusOf(WANG, 'diabetes'), statusOf(LI, 'hypertension')]).toEqual([
    '已随访',
    undefined,
    undefined,
  ])
  expect([getAllowedVisitKinds('05, 06'), getAllowedVisitKinds('15'), getAllowedVisitKinds('')]).toEqual([
    ['hypertension', 'diabetes'],
    ['general'],
    ['general'],
  ])

  const archive = { certNumId: LI.certNumId.toLowerCase(), infoNum: 'L1', specPopClass: '05' }
  await addModel('profile', { id: 1, ...archive, is_deleted: 1, data: '{}' })
  const archives = await loadFamilyMemberProfileStatus([LI, WANG])
  expect([archives.stateOf(LI), archives.stateOf(WANG)]).toEqual(['deleted', 'missing'])
  expect(archives.archiveOf(LI)).toMatchObject({ specPopClass: '05' })
})
