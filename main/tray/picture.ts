/** The icon, as a drawing that is sharp in every size. */
export function trayPicture(system: NodeJS.Platform) {
  // macOS gives such icons the colour of its menu bar, by their shape alone.
  const colour = system === 'darwin' ? '#000000' : '#7fb4ff'
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="18" height="18" viewBox="0 0 18 18" fill="none" stroke="${colour}" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round"><path d="M5.2 15V3h4.6a3.6 3.6 0 0 1 0 7.2H5.2M9.6 10.2 13.4 15"/></svg>`
  return `data:image/svg+xml,${encodeURIComponent(drawing)}`
}
