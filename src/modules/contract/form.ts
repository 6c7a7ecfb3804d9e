/** The contract of one resident with a family doctor. */
import {
  getOfferedServiceItems,
  getServiceNames,
  splitFamilySigningServiceNumbers,
} from '@/contracts/service-items'
import { getTeamOptions } from '@/contracts/teams'
import { addYears, contractEndField, createEndDateHandler, getTermOptions } from '@/contracts/terms'
import type { OptionItem } from '@/dictionary'
import type { FieldHandler, Form, FormDefinition } from '@/forms/types'
import { combineHandlers } from '@/forms/way-back'
import type { Resident } from '@/widgets/residents'
import { confirmIdNumberOwner, toCheckedIdNumber } from '@/widgets/whose-number'
import { getTeamHint, selectSigningTeam } from './last-choices'

const renewEnd = createEndDateHandler((form) => {
  const { signaTime, validTerm } = form.record
  if (signaTime) form.fill({ validTermYear: addYears(signaTime, validTerm) })
})

/**
 * Also what was chosen for another class: nobody signs a service that the page doesn't show, and who has unticked one by
 * mistake ticks it again.
 */
function services({ record, state }: Form): OptionItem[] {
  const names = getServiceNames()
  const offered = getOfferedServiceItems(record.residentType).map(({ serNo }) => serNo)
  const numbers = [offered, state.servicesBefore, record.serverPackage].join()
  return splitFamilySigningServiceNumbers(numbers).flatMap((value) => {
    const text = names.get(value)
    return text === undefined ? [] : { value, text }
  })
}

const rememberServices: FieldHandler = ({ state }, _now, before) => {
  state.servicesBefore = [state.servicesBefore, before?.serverPackage].join()
}

/** A new contract promises everything that the resident is offered; the doctor takes away what isn't wanted. */
export function chooseOfferedItems(form: Form): void {
  if (form.state.editing) return
  const chosen = splitFamilySigningServiceNumbers(form.record.serverPackage)
  const offered = getOfferedServiceItems(form.record.residentType).map(({ serNo }) => serNo)
  form.fill({ serverPackage: [...new Set([...chosen, ...offered])].join(',') })
}

export const createContractForm = (page: {
  chosen: (resident: Resident) => void
  typedName: (name: string) => void
  typedNumber: (certNumId: string) => void
  tickedServices: () => void
  chooseServices: () => void
}): FormDefinition => ({
  cards: [
    {
      title: '个人信息',
      fields: [
        {
          kind: 'resident',
          label: '姓名',
          key: 'residentName',
          by: 'residentName',
          typedIsNew: true,
          marked: true,
          settle: (_form, found) => (typeof found === 'object' ? page.chosen(found) : page.typedName(found)),
        },
        {
          kind: 'resident',
          label: '身份证号',
          key: 'certNumId',
          by: 'certNumId',
          placeholder: '请输入身份证号',
          marked: true,
          async settle(form, found) {
            if (typeof found === 'string') {
              form.fill({ certNumId: toCheckedIdNumber(found) })
              return page.typedNumber(found)
            }
            if (await confirmIdNumberOwner(form.record.residentName, found)) return page.chosen(found)
            form.fill({ certNumId: '' })
            return false
          },
        },
        { kind: 'select', label: '性别', key: 'sex', options: 'sfSexList', marked: true },
        { kind: 'date', label: '出生日期', key: 'birthday', marked: true },
        { kind: 'text', label: '居民电话', key: 'phone' },
        { kind: 'text', label: '居民手机', key: 'mobilePhone' },
      ],
    },
    {
      title: '签约信息',
      fields: [
        {
          kind: 'choice',
          label: '有效年限',
          key: 'validTerm',
          options: getTermOptions,
          marked: true,
          on: { change: renewEnd },
        },
        { kind: 'date', label: '签约日期', key: 'signaTime', marked: true, on: { change: renewEnd } },
        contractEndField,
        {
          kind: 'select',
          label: '签约团队',
          key: 'signingTeamNo',
          options: getTeamOptions,
          searchable: true,
          marked: true,
          note: getTeamHint,
          on: { change: (form, value) => selectSigningTeam(form, value, true) },
        },
        { kind: 'slot', label: '签约医生', name: 'doctor', key: 'contractDocId', marked: true },
        { kind: 'text', label: '团队电话', key: 'signingTeamTele' },
        { kind: 'text', label: '联系电话', key: 'contract' },
        { kind: 'text', label: '甲方确认', key: 'assesDocName', marked: true },
        { kind: 'text', label: '乙方确认', key: 'partybName', marked: true },
        { kind: 'slot', label: '人群分类', name: 'classes', key: 'residentType', marked: true },
        {
          kind: 'choices',
          label: '服务包',
          key: 'serverPackage',
          options: services,
          marked: true,
          wide: true,
          on: { change: combineHandlers([rememberServices, page.tickedServices]) },
          link: {
            label: '重新自选',
            show: { setting: 'personSignSelfServicePackage' },
            run: page.chooseServices,
          },
        },
      ],
    },
  ],
})
