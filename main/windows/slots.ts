/** Under which key a window's place on the screen is kept: by its folder, and by a number for those beside the first. */

export function slotKey(folder: string | null, number = 0) {
  if (folder === null) return `slot:${number}`
  return number === 0 ? `workspace:${folder}` : `workspace:${folder}#${number}`
}

/** The first key of a folder that no open window has. */
export function freeSlotKey(folder: string | null, taken: ReadonlySet<string>) {
  let number = 0
  while (taken.has(slotKey(folder, number))) number++
  return slotKey(folder, number)
}
