import type { RecordKind } from '@/records/record-kind'

export const constitution = {
  name: '中医药',
  table: 'chineseMedicine',
  page: '/pages/demo/tijian/kvotcm',
  list: '/pages/demo/tijian/kvotcmList',
  menu: 'constitutions',
} as const satisfies RecordKind
