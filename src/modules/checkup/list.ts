import { examinationList } from '@/lists/examination-list'
import { listPage } from '@/lists/list-page'

const checkupList = examinationList({
  kind: 'checkup',
  title: '体检',
  day: 'examDate',
  order: ['examDateTamp', 'id'],
  old: { days: 2, name: '两' },
})

export default listPage(checkupList)
