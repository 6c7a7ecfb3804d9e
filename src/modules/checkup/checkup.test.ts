import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { partten } from '@/dictionary'
import type { FormRecord } from '@/forms/types'
import { navigationState } from '@/navigation/shared-state'
import { installTestPlatform } from '@/platform/testing'
import { newCheckup, openCheckup } from './open'
import { assessed, chosenLevels } from './sections/self-care'
import { checkToothData, chooseTeeth } from './sections/teeth'
import { fromTemplate, readTemplates, removeTemplate, saveTemplate } from './templates'

beforeEach(() => {
  installTestPlatform()
  setActivePinia(createPinia())
})

it.each([
  [1, { rate: '72', height: '170', systolicPress: '150' }, 'hyptensFollowUpCurdrugstatList', '150'],
  [2, { currentWeight: '65', bloodPressure: '140' }, 'diabatesFollowUpCurdrugstatList', '140'],
  [4, { bloodPressure: '140' }, 'copdFollowUpCurdrugstatList', ''],
])('begins a check-up from a visit of type %i', async (type, visit, drugs, systolic) => {
  const data = JSON.stringify({
    certNumId: 'A',
    residentName: '王',
    ...visit,
    [drugs]: [{ drugName: '氨氯地平', id: 1 }],
  })
  navigationState.navData = { type: 'suifang', data: { type, data } }
  const { record, id } = await openCheckup({ type: 'nav' })
  expect(id).toBeUndefined()
  expect(record['comData.comBloodPressure.bloodPressureRight1']).toBe(systolic)
  expect(record.certNumId).toBe('A')
  const [drug] = record['treatmentData.treatmentMadications'] as FormRecord[]
  expect(drug!.drugName).toBe(systolic && '氨氯地平')
})

it('lays a template over a check-up without touching what was measured or who assesses it', () => {
  const first = {
    ...newCheckup(),
    'comData.comCheck.height': '170',
    'lifeData.lifeSmoke.smokingInfoStatus': '2',
  }
  saveTemplate(first, '吸烟')
  saveTemplate(first, '吸烟')
  const [usual, own, other] = readTemplates()
  expect([own!.titleml, own!.idml === other!.idml]).toEqual(['吸烟', false])
  const values = fromTemplate(own!)
  expect(values['lifeData.lifeSmoke.smokingInfoStatus']).toBe('2')
  // Nor the drugs that came along with a visit, as long as the template has none.
  const others = ['comData.comCheck', 'treatmentData']
  expect(Object.keys(values).filter((key) => others.some((other) => key.startsWith(other)))).toEqual([])
  expect(fromTemplate(usual!)).toMatchObject({
    'comData.comSymptom.symptoms': ['01'],
    'healthy.chronicDisease': ['7'],
    'peData.peOrgan.lelfEyeVision': '4.9',
  })
  removeTemplate(own!)
  expect(readTemplates()).toEqual([usual, other])
})

it.each([
  [['jc_1', 'sx_3', 'cy_1', 'rc_1', 'hd_1'], 3, '1'],
  [['jc_1', 'sx_3', 'cy_1', 'rc_2', 'hd_1'], 4, '2'],
  [['jc_3', 'sx_1', 'cy_1', 'rc_3', 'hd_2'], 9, '3'],
  [['jc_4', 'sx_3', 'cy_1', 'rc_4', 'hd_2'], 19, '4'],
])('takes %j for a score of %i', (chosen, total, level) => {
  const record = assessed({}, chosen, partten.oldMenZwGolf)
  expect(record).toMatchObject({ 'oldElderData.totolScore': total, 'oldElderData.totalResult': level })
  expect(chosenLevels(record, partten.oldMenZwGolf)).toEqual(chosen)
})

it('keeps of the teeth only what belongs to a chosen finding', () => {
  const closed = chooseTeeth(['2'])
  expect(closed).toMatchObject({ 'peData.peOrgan.toothType': ['2'], 'peData.peOrgan.toothCariesLeftTop': '' })
  expect('peData.peOrgan.toothLackLeftTop' in closed).toBe(false)
  expect(['', '1223', '1009', '9'].map((numbers) => checkToothData(numbers).length)).toEqual([0, 1, 2, 1])
})
