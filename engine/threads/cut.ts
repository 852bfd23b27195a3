/** Whether a cut at `length` would go through the middle of a character that takes two places. */
export const isHalf = (text: string, length: number) => {
  const last = text.charCodeAt(length - 1)
  return last >= 0xd800 && last < 0xdc00
}

export const cut = (text: string, length: number) =>
  text.length <= length ? text : text.slice(0, isHalf(text, length) ? length - 1 : length)
