/** Which point of a phone's screen a press meets. The picture stands whole in the middle of its box. */
interface Box {
  left: number
  top: number
  width: number
  height: number
}

interface Size {
  width: number
  height: number
}

/** Null beside the screen. A press without a pointer is in the middle. */
export function tapPoint(
  press: { x: number; y: number } | null,
  box: Box,
  screen: Size,
): { x: number; y: number } | null {
  const { width, height } = screen
  if (width <= 0 || height <= 0) return null
  if (!press) return { x: Math.floor(width / 2), y: Math.floor(height / 2) }
  const scale = Math.min(box.width / width, box.height / height)
  const x = Math.floor((press.x - box.left - (box.width - width * scale) / 2) / scale)
  const y = Math.floor((press.y - box.top - (box.height - height * scale) / 2) / scale)
  return x >= 0 && y >= 0 && x < width && y < height ? { x, y } : null
}
