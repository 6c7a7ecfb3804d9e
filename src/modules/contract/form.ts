/*
 * Defines the two cards of the contract form and connects their fields to what must follow a
 * change. The resident fields pass a picked resident or the typed text to the caller's handlers,
 * and the term and the signing date share one handler for the end date. A change of services adds
 * the former selection to `state.servicesBefore` and also runs the caller's handler.
 * getServiceOptions reads that state together with the record, so a deselected service stays in
 * the list.
 */
import {
  getOfferedServiceItems,
  getServiceNames,
  splitFamilySigningServiceNumbers,
} from '@/contracts/service-items'
import { getTeamOptions } from '@/contracts/teams'
import { addYears, contractEndField, createEndDateHandler, getTermOptions } from '@/contracts/terms'
import type { OptionItem } from '@/dictionary'
import type { FieldHandler, Form, FormDefinition } from '@/forms/types'
import { combineHandlers } from '@/forms/undo'
import { confirmIdNumberOwner, normalizeAndCheckIdNumber } from '@/widgets/id-number-owner'
import type { Resident } from '@/widgets/residents'
import { getTeamHint, selectSigningTeam } from './last-choices'

/**
 * Shared by the term and the signing date, because the end date depends on both. While there is no
 * signing date, the end date keeps its value.
 */
const updateEndDate = createEndDateHandler((form) => {
  const { signaTime, validTerm } = form.record
  if (signaTime) form.fill({ validTermYear: addYears(signaTime, validTerm) })
})

/**
 * Returns the services for the resident's classes, and all that are or were selected. So the doctor sees every service in
 * the contract, and can select a removed one again.
 */
function getServiceOptions({ record, state }: Form): OptionItem[] {
  const serviceNames = getServiceNames()
  const offeredServiceNumbers = getOfferedServiceItems(record.residentType).map(({ serNo }) => serNo)
  // `join()` flattens the inner array and turns undefined into an empty text. If 5 and 3 are
  // offered, '9' was there before and '5' is selected, the result is '5,3,9,5'. Offered services
  // therefore come first in the list.
  const serviceNumbers = [offeredServiceNumbers, state.servicesBefore, record.serverPackage].join()
  return splitFamilySigningServiceNumbers(serviceNumbers).flatMap((value) => {
    const text = serviceNames.get(value)
    // A number without a name in the service data gets no option, because the doctor would see no
    // text for it.
    return text === undefined ? [] : { value, text }
  })
}

/**
 * Gets the values from before the change, which still have the service that was just deselected.
 * When '5,3,9' becomes '5', this adds '5,3,9', and service 3 can be selected again. Numbers can
 * repeat in this text.
 */
const addToFormerServices: FieldHandler = ({ state }, _now, formerValues) => {
  state.servicesBefore = [state.servicesBefore, formerValues?.serverPackage].join()
}

/** Selects all services that a new contract can offer the resident. The doctor can deselect them. */
export function selectOfferedServices(form: Form): void {
  // In an edited contract, the stored selection must not grow by services that the doctor left
  // out.
  if (form.state.editing) return
  const selectedServiceNumbers = splitFamilySigningServiceNumbers(form.record.serverPackage)
  const offeredServiceNumbers = getOfferedServiceItems(form.record.residentType).map(({ serNo }) => serNo)
  // The set drops duplicates and keeps the first position of a number: '5,9' selected and 3 and 5
  // offered give '5,9,3'.
  form.fill({ serverPackage: [...new Set([...selectedServiceNumbers, ...offeredServiceNumbers])].join(',') })
}

export const createContractForm = (handlers: {
  onResidentSelected: (resident: Resident) => void
  onNameTyped: (name: string) => void
  onNumberTyped: (certNumId: string) => void
  onServicesChanged: () => void
  openServices: () => void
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
          // A resident picked from the suggestions arrives as an object, a typed name as a text.
          settle: (_form, residentOrName) =>
            typeof residentOrName === 'object'
              ? handlers.onResidentSelected(residentOrName)
              : handlers.onNameTyped(residentOrName),
        },
        {
          kind: 'resident',
          label: '身份证号',
          key: 'certNumId',
          by: 'certNumId',
          placeholder: '请输入身份证号',
          marked: true,
          async settle(form, residentOrNumber) {
            if (typeof residentOrNumber === 'string') {
              // The record gets the normalized number before the handler runs, so '11x ' is
              // already '11X' there.
              form.fill({ certNumId: normalizeAndCheckIdNumber(residentOrNumber) })
              return handlers.onNumberTyped(residentOrNumber)
            }
            // The number may belong to someone other than the person whose name is entered, so the
            // owner's values replace the entered ones only after this check.
            if (await confirmIdNumberOwner(form.record.residentName, residentOrNumber))
              return handlers.onResidentSelected(residentOrNumber)
            // Without consent, the number is removed but the name stays. Otherwise the contract
            // would combine one resident's name with another's number.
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
          on: { change: updateEndDate },
        },
        { kind: 'date', label: '签约日期', key: 'signaTime', marked: true, on: { change: updateEndDate } },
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
          options: getServiceOptions,
          marked: true,
          wide: true,
          on: { change: combineHandlers([addToFormerServices, handlers.onServicesChanged]) },
          link: {
            label: '重新自选',
            show: { setting: 'personSignSelfServicePackage' },
            run: handlers.openServices,
          },
        },
      ],
    },
  ],
})
