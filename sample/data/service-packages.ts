import { doctors, teams } from './staff'

/** Code and name of a population class, with the services of its package. The package "00" is for all residents. */
const PACKAGE_DEFINITIONS: [popClass: string, popClassName: string, services: string[]][] = [
  ['00', '一般人群', ['建立健康档案', '健康咨询', '预约转诊', '健康教育']],
  ['01', '0-6岁儿童', ['新生儿访视', '儿童体检', '预防接种提醒']],
  ['02', '老年人', ['年度健康体检', '生活自理能力评估', '中医体质辨识']],
  ['03', '孕产妇', ['孕期随访', '产后访视']],
  ['05', '高血压', ['每季度血压随访', '用药指导', '年度健康体检']],
  ['06', '糖尿病', ['每季度血糖随访', '足部检查', '年度健康体检']],
  ['15', '慢阻肺', ['肺功能检查', '吸入用药指导']],
]

const serviceNames = [...new Set(PACKAGE_DEFINITIONS.flatMap(([, , services]) => services))]

export const servicePackages = PACKAGE_DEFINITIONS.map(([popClass, popClassName, services]) => ({
  popClass,
  popClassName,
  hdoctorSerItemList: services.map((servItemName) => ({
    serNo: String(serviceNames.indexOf(servItemName) + 101),
    servItemName,
  })),
}))

/** Returns the general services and those for the resident's population classes, without duplicates. */
export function getServicesFor(popClass: string): { serNo: string; servItemName: string }[] {
  const classes = ['00', ...popClass.split(',')]
  const services = servicePackages
    .filter((servicePackage) => classes.includes(servicePackage.popClass))
    .flatMap((servicePackage) => servicePackage.hdoctorSerItemList)
  return services.filter(({ serNo }, i) => services.findIndex((service) => service.serNo === serNo) === i)
}

/** Options for the contract pages. */
export const contractPageOptions = {
  doctorTeamList: teams.map(({ teamNo, teamName, leader }) => {
    const members = doctors.filter((doctor) => doctor.teamNo === teamNo)
    return {
      teamNo,
      teamName,
      teamResDoctor: leader.name,
      teamMembers: members.map(({ name }) => name).join('、'),
      mobile: leader.mobile,
      phone: '0739-0000120',
      hds: members.map(({ doctorNo, name }) => ({ doctorCode: doctorNo, doctorName: name, doctorNo })),
    }
  }),
  ccspList: servicePackages,
}
