/**
 * Files may be dropped anywhere in the window. They go to the composer under the pointer, else to the newest one; without
 * any they go nowhere, where the browser would leave the page to show them.
 */
import type { Off } from '#core/signal.ts'

export interface DropTarget {
  element: HTMLElement
  accepts(): boolean
  /** Files are held over it, or no longer. */
  hover(isOver: boolean): void
  take(files: File[]): void
}

const targets: DropTarget[] = []

export function addDropTarget(target: DropTarget): Off {
  watchFileDrops()
  targets.push(target)
  return () => void targets.splice(targets.indexOf(target), 1)
}

/** What something else on the page has taken is none of ours. */
const isOurs = ({ dataTransfer, defaultPrevented }: DragEvent) =>
  !defaultPrevented && dataTransfer?.types.includes('Files') === true

function takerOf({ target }: DragEvent): DropTarget | undefined {
  const under = targets.find(({ element }) => target instanceof Node && element.contains(target))
  const taker = under ?? targets.at(-1)
  return taker?.accepts() ? taker : undefined
}

function hoverOver(taker?: DropTarget) {
  for (const target of targets) target.hover(target === taker)
}

function onDragOver(event: DragEvent) {
  if (!isOurs(event)) return hoverOver()
  event.preventDefault()
  const taker = takerOf(event)
  event.dataTransfer!.dropEffect = taker ? 'copy' : 'none'
  hoverOver(taker)
}

function onDrop(event: DragEvent) {
  hoverOver()
  if (!isOurs(event)) return
  event.preventDefault()
  takerOf(event)?.take([...event.dataTransfer!.files])
}

function onDragLeave({ relatedTarget }: DragEvent) {
  if (relatedTarget === null) hoverOver()
}

const onDragEnd = () => hoverOver()

/** For the life of the page; a second call adds nothing. */
export function watchFileDrops(): void {
  addEventListener('dragover', onDragOver)
  addEventListener('dragleave', onDragLeave)
  addEventListener('drop', onDrop)
  addEventListener('dragend', onDragEnd)
}
