/*
 * Runs `mergeRecords` and `withSentValues` on small records and compares the whole result. Most
 * cases are in a table of a local, a server and optional earlier versions, which a single test
 * body passes on. Two separate tests cover the signer of a contract, where a server key follows a
 * local edit, and a reply that leaves out some of what was sent. The comparison respects the order
 * of rows in a list, but not the order of keys in a record.
 */
import { expect, it } from 'vitest'
import { mergeRecords, withSentValues } from './merge'
import type { StoredRecord } from './stored-record'

interface Case {
  /**
   * Becomes the title of the test through `$what`.
   */
  what: string
  local: StoredRecord
  server: StoredRecord
  /** The last version that both sides had, and then versions that may have been uploaded since. */
  earlier?: StoredRecord[]
  /**
   * Where lists are merged row by row, the local rows come first in their own order, already
   * joined with their counterparts. Rows that only the server has follow in the server's order.
   */
  merged: StoredRecord
}

// Without `earlier`, filled local values win: `rate` stays 70 against 82, but the empty `phone`
// becomes 139, and `versionNo`, a server key, becomes 3. With an earlier version, an emptied value
// can win, too: `phone` was 139 there and still is on the server, so the local deletion is the
// only change. If the server has 138 by then, both sides have changed it, and the empty value
// gives way. A server `rate` of 7 that equals the second earlier version is no new change, so the
// local 70 stays.
it.each<Case>([
  {
    what: 'fills empty values from the server and keeps all other local ones',
    local: { phone: '', rate: '70', versionNo: 0 },
    server: { phone: '139', rate: '82', versionNo: 3 },
    merged: { phone: '139', rate: '70', versionNo: 3 },
  },
  {
    what: 'takes each value from the side that has changed it',
    local: { phone: '', rate: '70', weight: '60' },
    server: { phone: '139', rate: '82', weight: '61' },
    earlier: [{ phone: '139', rate: '82', weight: '60' }],
    merged: { phone: '', rate: '70', weight: '61' },
  },
  {
    what: 'takes the server’s new value for one that was deleted locally',
    local: { phone: '' },
    server: { phone: '138' },
    earlier: [{ phone: '139' }],
    merged: { phone: '138' },
  },
  {
    what: 'keeps the local correction of a value that was already sent',
    local: { rate: '70' },
    server: { rate: '7' },
    earlier: [{ rate: '70' }, { rate: '7' }],
    merged: { rate: '70' },
  },
  {
    what: 'keeps the server’s notation of equal values',
    local: { weight: '5', followupDate: '2026-05-01' },
    server: { weight: 5, followupDate: '2026-05-01 00:00:00' },
    merged: { weight: 5, followupDate: '2026-05-01 00:00:00' },
  },
  {
    what: 'merges rows with the same identifier or name',
    local: {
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
    merged: {
      drugs: [
        { id: 1, drugName: '氨氯地平', dose: '5', times: '1' },
        { id: 2, drugName: '二甲双胍片' },
        { drugName: '阿司匹林' },
        { id: 3, drugName: '格列美脲' },
      ],
    },
  },
  {
    what: 'keeps a colleague’s diagnosis, unless the disease was ruled out locally',
    local: {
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
    merged: {
      history: [
        { id: 1, historyName: '0202', historyHave: '有', value: ['有'], definiteDate: '2020-01' },
        { id: 2, historyName: '0203', historyHave: '无', value: [] },
        { id: 3, historyName: '0204', historyHave: '有', value: ['有'] },
      ],
    },
  },
  {
    what: 'deletes rows that one side has deleted, unless the other has changed them',
    local: { drugs: [{ id: 1 }, { id: 2, dose: '5' }, { id: 6 }] },
    server: { drugs: [{ id: 3 }, { id: 4, dose: '5' }, { id: 5 }] },
    earlier: [{ drugs: [{ id: 1 }, { id: 2 }, { id: 3 }, { id: 4 }] }],
    merged: { drugs: [{ id: 2, dose: '5' }, { id: 6 }, { id: 4, dose: '5' }, { id: 5 }] },
  },
  {
    what: 'merges rows without a server identifier by name',
    local: { lines: [{ id: 0, residentName: '李强', signFlag: 'y' }] },
    server: {
      lines: [
        { id: 0, residentName: '王芳', sexCode: '2' },
        { id: 0, residentName: '李强', sexCode: '1' },
      ],
    },
    merged: {
      lines: [
        { id: 0, residentName: '李强', sexCode: '1', signFlag: 'y' },
        { id: 0, residentName: '王芳', sexCode: '2' },
      ],
    },
  },
  {
    what: 'keeps a new contract separate from an earlier one with the same signer',
    local: {
      contracts: [
        { id: 0, infoNum: 'A', certNumId: '1', signaTime: '2026-05-01 00:00:00' },
        { id: 1, infoNum: 'A', certNumId: '1', signaTime: '2025-05-01 00:00:00' },
      ],
    },
    server: {
      contracts: [{ id: 1, infoNum: 'A', certNumId: '1', signaTime: '2025-05-01 00:00:00', no: 'J1' }],
    },
    merged: {
      contracts: [
        { id: 0, infoNum: 'A', certNumId: '1', signaTime: '2026-05-01 00:00:00' },
        { id: 1, infoNum: 'A', certNumId: '1', signaTime: '2025-05-01 00:00:00', no: 'J1' },
      ],
    },
  },
  {
    what: 'keeps a new contract separate from a terminated one of the same day',
    local: {
      contracts: [
        { id: 0, phoneNum: '139', signaTime: '2026-05-01' },
        { id: 1, phoneNum: '138', signaTime: '2026-05-01' },
      ],
    },
    server: { contracts: [{ id: 1, phoneNum: '138', signaTime: '2026-05-01', updateTime: '2026-05-02' }] },
    merged: {
      contracts: [
        { id: 0, phoneNum: '139', signaTime: '2026-05-01' },
        { id: 1, phoneNum: '138', signaTime: '2026-05-01', updateTime: '2026-05-02' },
      ],
    },
  },
  {
    what: 'keeps a new contract separate from a colleague’s of the same day',
    local: { contracts: [{ id: 0, contractDocId: 'B', signaTime: '2026-12-31' }] },
    server: { contracts: [{ id: 1, contractDocId: 'A', signaTime: '2026-12-31' }] },
    merged: {
      contracts: [
        { id: 0, contractDocId: 'B', signaTime: '2026-12-31' },
        { id: 1, contractDocId: 'A', signaTime: '2026-12-31' },
      ],
    },
  },
  {
    what: 'merges a contract whose upload got no reply, even if its doctor was corrected since',
    local: { contracts: [{ id: 0, contractDocId: 'C', signaTime: '2026-12-31' }] },
    server: {
      contracts: [
        { id: 1, contractDocId: 'A', signaTime: '2026-12-31' },
        { id: 2, contractDocId: 'B', signaTime: '2026-12-31' },
      ],
    },
    earlier: [{ contracts: [] }, { contracts: [{ id: 0, contractDocId: 'B', signaTime: '2026-12-31' }] }],
    merged: {
      contracts: [
        { id: 2, contractDocId: 'C', signaTime: '2026-12-31' },
        { id: 1, contractDocId: 'A', signaTime: '2026-12-31' },
      ],
    },
  },
  {
    what: 'ignores `modState`, which each save writes into all rows',
    local: { members: [{ infoNum: 'A', certNumId: '2', modState: '2' }] },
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
    merged: { members: [{ infoNum: 'A', certNumId: '2', relationship: '41', modState: '2' }] },
  },
])('$what', ({ local, server, earlier, merged }) => {
  // In the case without a reply, the local contract has doctor C and the same `signaTime` as both
  // numbered ones. It can't be paired with A's, as no version of it names A. Its second earlier
  // version names B, so it is paired with contract 2, and C stays because the server's B is only
  // what was sent before. In the case of deleted rows, row 1 equals its earlier version and is
  // missing on the server, so it is dropped, while row 2 stays because its `dose` has changed.
  expect(mergeRecords(local, server, earlier)).toEqual(merged)
})

// In both situations `certNumId` differs from the server's, which takes `infoNum` out of the
// server keys. From then on the earlier version decides, as for any other value.
it('keeps a signer’s archive number when the ID number is corrected, but not when the signer changes', () => {
  // All versions have the same `no`, so they are edits of one contract and not different
  // contracts.
  const createContract = (contractor: string, certNumId: string, infoNum: string) => ({
    no: 'J1',
    contractor,
    certNumId,
    infoNum,
  })
  // Serves as the server's and as the earlier version, so each difference in an edited contract is
  // a local change and has to survive.
  const originalContract = createContract('李强', '1', 'A')
  // The second edit is the critical one: the new signer has no archive number yet, and filling the
  // empty `infoNum` from the server would give her the number A of the previous signer.
  for (const editedContract of [
    createContract('王芳', '2', 'B'),
    createContract('王芳', '2', ''),
    createContract('李强', '3', 'A'),
  ])
    expect(mergeRecords(editedContract, originalContract, [originalContract])).toEqual(editedContract)
  // The server has added the archive number since.
  const correctedContract = createContract('李强', '3', '')
  // Here the earlier `infoNum` is empty as well, so the empty local one is no deletion, and the
  // server's A is the change. `certNumId` stays 3, because the server's 1 equals the earlier
  // version.
  expect(mergeRecords(correctedContract, originalContract, [createContract('李强', '1', '')])).toEqual({
    ...correctedContract,
    infoNum: 'A',
  })
})

it('keeps sent values that the server’s reply leaves out', () => {
  // The row in `lines` already has the identifier 8, which the 0 in the reply must not replace.
  const sent = {
    phone: '139',
    remark: '独居',
    members: [{ certNumId: 'A' }, { certNumId: 'B' }],
    contracts: [{ signaTime: '2026-05-01' }],
    lines: [{ id: '8', residentName: '王芳' }],
  }
  const numberedMember = { certNumId: 'B', infoNum: 'N2' }
  // Each entry leaves something out in another way: a null, a list without member A, an empty list
  // and a 0 as identifier. `remark` is missing altogether.
  const reply = {
    ...{ id: '7', phone: null, members: [numberedMember, { ...numberedMember }], contracts: [] },
    lines: [{ id: 0, residentName: '王芳' }],
  }
  // Member B is paired by `certNumId` with the first of the two equal rows. The second one is
  // dropped because it has the same values, not because it is the same object. Only `id` and the
  // `infoNum` of B are new.
  expect(withSentValues(reply, sent)).toEqual({
    ...sent,
    id: '7',
    members: [{ certNumId: 'A' }, { certNumId: 'B', infoNum: 'N2' }],
  })
})
