/** Where to cut a text near `place`: some characters are two letters long, and half of one is refused by whoever reads it. */
export const between = (text: string, place: number) =>
  /^[\uD800-\uDBFF][\uDC00-\uDFFF]$/.test(text.slice(Math.max(0, place - 1), place + 1)) ? place - 1 : place
