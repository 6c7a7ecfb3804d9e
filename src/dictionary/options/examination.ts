import { createOptions, placeholderOptions } from './option'

/** Options for the physical examination in the health check-up of elderly residents. */
export const examinationOptions = {
  /** Lips. */
  mouthJunLie: createOptions('1 红润', '2 苍白', '3 发绀', '4 皲裂', '5 疱疹'),
  /** Teeth. */
  mouthChiLie: createOptions('1 正常', '2 缺齿', '3 龋齿', '4 义齿(假牙)'),
  /** Throat. */
  yanbuList: createOptions('1 无充血', '2 充血', '3 淋巴滤泡增生'),
  /** Hearing. */
  tingliList: createOptions('1 听见', '2 听不清或无法听见'),
  /** Motor function. */
  sportsList: createOptions('1 可顺利完成', '2 无法独立完成任何一个动作'),
  /** Skin. */
  pifuList: createOptions('1 正常', '2 潮红', '3 苍白', '4 发绀', '5 黄染', '6 色素沉着', '7 其他'),
  /** Sclera. */
  gongmoList: createOptions('1 正常', '2 黄染', '3 充血', '4 其他'),
  /** Lymph nodes. */
  linbajieList: createOptions('1 未触及', '2 锁骨上', '3 腋窝', '4 其他'),
  /** Barrel chest. */
  lungChst: placeholderOptions,
  /** Whether a finding is normal: breath sounds, the fundus of the eye, or an ECG. */
  yanliList: createOptions('1 正常', '2 异常'),
  /** Rales. */
  luoyinList: createOptions('1 无', '2 干罗音', '3 湿罗音', '4 其他'),
  /** Heart rhythm. */
  xinlvList: createOptions('1 齐', '2 不齐', '3 绝对不齐'),
  heartMurmur: placeholderOptions,
  abdominalTenderness: placeholderOptions,
  abdominalMass: placeholderOptions,
  abdominalHepatomegaly: placeholderOptions,
  /** Enlarged spleen. */
  abdominalSplen: placeholderOptions,
  /** Shifting dullness. */
  abdominalMbVoice: placeholderOptions,
  /** Oedema of the legs. */
  xiazhiList: createOptions('1 无', '2 单侧', '3 双侧不对称', '4 双侧对称'),
  /** Pulse of the dorsal artery of the foot. */
  zumaidongList: createOptions('1 未触及', '2 触及双侧对称', '3 触及左侧减弱或消失', '4 触及右侧减弱或消失'),
  /** Rectal examination. */
  gangmenList: createOptions('1 未及异常', '2 触痛', '3 包块', '4 前列腺异常', '5 其他'),
  /** Breasts. Unlike `gynMagland`, this list has built-in options. */
  ruxianList: createOptions('1 未见异常', '2 乳房切除', '3 异常泌乳', '4 乳腺包块', '5 其他'),
  /** Breasts. Has no options until the server's dictionary is downloaded. */
  gynMagland: placeholderOptions,
  /** Used for each gynaecological finding. */
  isYichang: createOptions('1 未见异常', '2 异常'),
  isOrNot1: createOptions('1 是', '2 否'),
}
