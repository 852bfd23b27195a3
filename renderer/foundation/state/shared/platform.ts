/** Known at once, where the host would have to be asked. */
export const isMac = navigator.userAgent.includes('Mac')
