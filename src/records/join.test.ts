/*
 * Checks how the device's version of a record and the server's are combined into one, and how a
 * partial answer of the server is completed with what was sent. The table of cases runs through
 * `mergeRecords`, from single values to rows in lists and contracts. Two separate tests follow:
 * one for the number in a contract whose signer changes, one for `completeServerRecord`. The cases
 * share no data, so their order doesn't matter.
 */
import { expect, it } from 'vitest'
import { completeServerRecord, mergeRecords } from './join'
import type { StoredRecord } from './stored'

/**
 * Without `earlier`, a case has no common base, so the merge can't tell who changed a value. It
 * then goes by the values alone: in the first case the device's rate '70' beats '82', but its
 * empty phone yields to '139' and its `versionNo` 0 to 3.
 */
interface Case {
  what: string
  /**
   * The first argument of the merge. Its rows lead in the joined lists, and rows that only the
   * server has follow them.
   */
  own: StoredRecord
  server: StoredRecord
  /** What both had, and what may have been sent since. */
  earlier?: StoredRecord[]
  /**
   * The order of rows counts here, because `toEqual` compares lists index by index. The order of
   * keys doesn't.
   */
  joined: StoredRecord
}

// With `earlier`, a side has news only if its value differs from what was there before. Weight:
// the device still has '60', the server now has '61', so '61' comes. Rate: the server still has
// '82', so the device's '70' stays. If several versions were sent, a server value that equals one
// of them is no news: '7' was sent after '70', so '70' stays. Rows follow the same idea: `{ id: 1
// }` is unchanged here and gone there, so it goes, while `{ id: 2 }` stays because it got a dose.
it.each<Case>([
  {
    what: 'an empty value takes the server’s, and another one wins',
    own: { phone: '', rate: '70', versionNo: 0 },
    server: { phone: '139', rate: '82', versionNo: 3 },
    joined: { phone: '139', rate: '70', versionNo: 3 },
  },
  {
    what: 'what only the server has changed comes, and what only the device has changed stays',
    own: { phone: '', rate: '70', weight: '60' },
    server: { phone: '139', rate: '82', weight: '61' },
    earlier: [{ phone: '139', rate: '82', weight: '60' }],
    joined: { phone: '', rate: '70', weight: '61' },
  },
  {
    what: 'what was emptied here and changed there comes back',
    own: { phone: '' },
    server: { phone: '138' },
    earlier: [{ phone: '139' }],
    joined: { phone: '138' },
  },
  {
    what: 'what was sent and then put right is no news',
    own: { rate: '70' },
    server: { rate: '7' },
    earlier: [{ rate: '70' }, { rate: '7' }],
    joined: { rate: '70' },
  },
  {
    what: 'the same in another spelling is the server’s',
    own: { weight: '5', followupDate: '2026-05-01' },
    server: { weight: 5, followupDate: '2026-05-01 00:00:00' },
    joined: { weight: 5, followupDate: '2026-05-01 00:00:00' },
  },
  {
    what: 'rows are compared one by one, by identifier or name',
    own: {
      drugs: [
        { drugName: '氨氯地平', dose: '5' },
        { id: 2, drugName: '二甲双胍片' },
        { drugName: '阿司匹林' },
      ],
    },
    server: {
      drugs: [
        { id: 1, drugName: '氨氯地平', dose: '10', times: '1' },
        { id: 2, drugName: '二甲双胍' },
        { id: 3, drugName: '格列美脲' },
      ],
    },
    joined: {
      drugs: [
        { id: 1, drugName: '氨氯地平', dose: '5', times: '1' },
        { id: 2, drugName: '二甲双胍片' },
        { drugName: '阿司匹林' },
        { id: 3, drugName: '格列美脲' },
      ],
    },
  },
  {
    what: 'a disease that a colleague has diagnosed stays, unless it was ruled out here',
    own: {
      history: [
        { historyName: '0202', historyHave: '无', value: [], definiteDate: '' },
        { historyName: '0203', historyHave: '无', value: [] },
        { historyName: '0204', historyHave: '无', value: [] },
      ],
    },
    server: {
      history: [
        { id: 1, historyName: '0202', historyHave: '有', value: ['有'], definiteDate: '2020-01' },
        { id: 2, historyName: '0203', historyHave: '有', value: ['有'] },
        { id: 3, historyName: '0204', historyHave: '有', value: ['有'] },
      ],
    },
    earlier: [
      { history: [{ id: 2, historyName: '0203', historyHave: '有', value: ['有'] }] },
      { history: [{ historyName: '0204', historyHave: '无', value: [] }] },
    ],
    joined: {
      history: [
        { id: 1, historyName: '0202', historyHave: '有', value: ['有'], definiteDate: '2020-01' },
        { id: 2, historyName: '0203', historyHave: '无', value: [] },
        { id: 3, historyName: '0204', historyHave: '有', value: ['有'] },
      ],
    },
  },
  {
    what: 'a row that one side has removed is gone, unless the other has changed it',
    own: { drugs: [{ id: 1 }, { id: 2, dose: '5' }, { id: 6 }] },
    server: { drugs: [{ id: 3 }, { id: 4, dose: '5' }, { id: 5 }] },
    earlier: [{ drugs: [{ id: 1 }, { id: 2 }, { id: 3 }, { id: 4 }] }],
    joined: { drugs: [{ id: 2, dose: '5' }, { id: 6 }, { id: 4, dose: '5' }, { id: 5 }] },
  },
  {
    what: 'rows that the server has yet to number are known by their names',
    own: { lines: [{ id: 0, residentName: '李强', signFlag: 'y' }] },
    server: {
      lines: [
        { id: 0, residentName: '王芳', sexCode: '2' },
        { id: 0, residentName: '李强', sexCode: '1' },
      ],
    },
    joined: {
      lines: [
        { id: 0, residentName: '李强', sexCode: '1', signFlag: 'y' },
        { id: 0, residentName: '王芳', sexCode: '2' },
      ],
    },
  },
  {
    what: 'a new contract isn’t the last one, though the same person has signed both',
    own: {
      contracts: [
        { id: 0, infoNum: 'A', certNumId: '1', signaTime: '2026-05-01 00:00:00' },
        { id: 1, infoNum: 'A', certNumId: '1', signaTime: '2025-05-01 00:00:00' },
      ],
    },
    server: {
      contracts: [{ id: 1, infoNum: 'A', certNumId: '1', signaTime: '2025-05-01 00:00:00', no: 'J1' }],
    },
    joined: {
      contracts: [
        { id: 0, infoNum: 'A', certNumId: '1', signaTime: '2026-05-01 00:00:00' },
        { id: 1, infoNum: 'A', certNumId: '1', signaTime: '2025-05-01 00:00:00', no: 'J1' },
      ],
    },
  },
  {
    what: 'nor is it one that was terminated, though both begin on one day',
    own: {
      contracts: [
        { id: 0, phoneNum: '139', signaTime: '2026-05-01' },
        { id: 1, phoneNum: '138', signaTime: '2026-05-01' },
      ],
    },
    server: { contracts: [{ id: 1, phoneNum: '138', signaTime: '2026-05-01', updateTime: '2026-05-02' }] },
    joined: {
      contracts: [
        { id: 0, phoneNum: '139', signaTime: '2026-05-01' },
        { id: 1, phoneNum: '138', signaTime: '2026-05-01', updateTime: '2026-05-02' },
      ],
    },
  },
  {
    what: 'nor is it a colleague’s of that day',
    own: { contracts: [{ id: 0, contractDocId: 'B', signaTime: '2026-12-31' }] },
    server: { contracts: [{ id: 1, contractDocId: 'A', signaTime: '2026-12-31' }] },
    joined: {
      contracts: [
        { id: 0, contractDocId: 'B', signaTime: '2026-12-31' },
        { id: 1, contractDocId: 'A', signaTime: '2026-12-31' },
      ],
    },
  },
  {
    what: 'but it is the one that arrived without an answer, also when its doctor was corrected since',
    own: { contracts: [{ id: 0, contractDocId: 'C', signaTime: '2026-12-31' }] },
    server: {
      contracts: [
        { id: 1, contractDocId: 'A', signaTime: '2026-12-31' },
        { id: 2, contractDocId: 'B', signaTime: '2026-12-31' },
      ],
    },
    earlier: [{ contracts: [] }, { contracts: [{ id: 0, contractDocId: 'B', signaTime: '2026-12-31' }] }],
    joined: {
      contracts: [
        { id: 2, contractDocId: 'C', signaTime: '2026-12-31' },
        { id: 1, contractDocId: 'A', signaTime: '2026-12-31' },
      ],
    },
  },
  {
    what: 'that a save has marked all rows is no change of theirs',
    own: { members: [{ infoNum: 'A', certNumId: '2', modState: '2' }] },
    server: {
      members: [
        { infoNum: 'A', certNumId: '1', relationship: '41', modState: '2' },
        { infoNum: 'B', certNumId: '3', modState: '2' },
      ],
    },
    earlier: [
      {
        members: [
          { infoNum: 'A', certNumId: '1' },
          { infoNum: 'B', certNumId: '3' },
        ],
      },
    ],
    joined: { members: [{ infoNum: 'A', certNumId: '2', relationship: '41', modState: '2' }] },
  },
])('$what', ({ own, server, earlier, joined }) => {
  // For cases without `earlier`, this passes undefined.
  expect(mergeRecords(own, server, earlier)).toEqual(joined)
})

// An archive number belongs to a person, not to the contract. It may be filled in from the server
// only while the signer is the same, and a corrected ID number alone doesn't make him another.
it('keeps the number in a contract with whoever signs it, also when their ID number was corrected', () => {
  // `no` is the same in each version, so only the signer differs.
  const signedBy = (contractor: string, certNumId: string, infoNum: string) => ({
    no: 'J1',
    contractor,
    certNumId,
    infoNum,
  })
  // Serves as both the server's version and the earlier one, so the server has no news and the
  // device's version must come back untouched.
  const before = signedBy('李强', '1', 'A')
  // The second contract is the delicate one: 王芳 has no number yet, and filling the gap from the
  // server would give her 李强's 'A'.
  for (const own of [signedBy('王芳', '2', 'B'), signedBy('王芳', '2', ''), signedBy('李强', '3', 'A')])
    expect(mergeRecords(own, before, [before])).toEqual(own)
  // The server has numbered him since.
  const corrected = signedBy('李强', '3', '')
  // Here the earlier version had no number, so the server's 'A' is news and fills the gap. The ID
  // number '3' stays, because the server still has the '1' from before.
  expect(mergeRecords(corrected, before, [signedBy('李强', '1', '')])).toEqual({ ...corrected, infoNum: 'A' })
})

// A gap in an answer must not pass for a deletion: in a merge, a row that the server lacks can
// count as removed.
it('takes for unchanged what an answer leaves out', () => {
  const sent = {
    phone: '139',
    remark: '独居',
    members: [{ certNumId: 'A' }, { certNumId: 'B' }],
    contracts: [{ signaTime: '2026-05-01' }],
    lines: [{ id: '8', residentName: '王芳' }],
  }
  // Appears twice in the answer, the second time as a copy, to check that a repeated row is joined
  // into one member.
  const named = { certNumId: 'B', infoNum: 'N2' }
  // Leaves things out in several ways: `phone` is null, `remark` and member A are missing,
  // `contracts` is empty, and the line's `id` is 0, which must not replace the '8' that was sent.
  const answer = {
    ...{ id: '7', phone: null, members: [named, { ...named }], contracts: [] },
    lines: [{ id: 0, residentName: '王芳' }],
  }
  // Only `id` and the `infoNum` of member B are new. Everything else must equal what was sent,
  // with the members in the order in which they were sent.
  expect(completeServerRecord(answer, sent)).toEqual({
    ...sent,
    id: '7',
    members: [{ certNumId: 'A' }, { certNumId: 'B', infoNum: 'N2' }],
  })
})
