import { hospital } from './staff'

/** Credentials with which devices log in to the dietary platform. */
export const DIETARY_CREDENTIALS = { appid: 'kvappsuifang', appsecret: 'sample0secret0sample0secret0abcd' }

const stampImage = `<svg xmlns="http://www.w3.org/2000/svg" width="240" height="240" fill="none" stroke="#c0272d">
<circle cx="120" cy="120" r="112" stroke-width="6"/>
<path id="name" stroke="none" d="M40 120a80 80 0 1 1 160 0"/>
<g fill="#c0272d" stroke="none" text-anchor="middle" font-family="serif">
<text font-size="20"><textPath href="#name" startOffset="50%">${hospital.name}</textPath></text>
<text x="120" y="140" font-size="60">★</text><text x="120" y="185" font-size="18">签约专用章</text></g></svg>`

/** Settings that every device applies. */
const appSetting = {
  personSignSelfServicePackage: true,
  oldMenTcm: { oldMenAge: 65 },
  /** From these values on, a visit counts as unsatisfactory. Keys that end in 1 apply to residents over 64. */
  followupClass: {
    value: true,
    systolicPress: 140,
    diastolicPress: 90,
    systolicPress1: 150,
    diastolicPress1: 90,
    fasBdGluMg: 7,
  },
}

/** Settings that the doctor can change on the settings page. */
const appOptionConfig = {
  usePlatformRegion: { value: true, show: true },
  followPhoto: { value: true, show: true },
  followResidentSignaImg: { value: true, show: true },
  medicatedDietHealth: { value: true, show: true },
}

/** `address` is the sample server's URL, which also serves the dietary platform. */
export const createParameters = (address: string) =>
  Object.entries({
    electronic_chop_img: `data:image/svg+xml;base64,${Buffer.from(stampImage).toString('base64')}`,
    BASE_HOS_NAME: hospital.name,
    BASE_HOS_CODE: hospital.code,
    appSetting: JSON.stringify({
      ...appSetting,
      korvelSystemConfig: { url: address, ...DIETARY_CREDENTIALS },
    }),
    appOptionConfig: JSON.stringify(appOptionConfig),
  }).map(([paramKey, paramValue]) => ({ paramKey, paramValue }))
