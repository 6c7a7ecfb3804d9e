/** The tabs of the elderly health check-up. A tab is shown only if the doctor's menu contains its `id`. */
export const usualTabMenus = [
  { text: '一般状况', id: '/gensit' },
  { text: '生活方式', id: '/lifestyle' },
  { text: '查体信息', id: '/physicalinformation' },
  { text: '健康问题', id: '/healthproblem' },
  { text: '治疗情况', id: '/treatment' },
  { text: '健康评价', id: '/healthevaluation' },
]
