/** Dialogs that were opened from dialogs. Each knows how many lie on it, so that it can step back for them. */
import type { PopupLayer } from '#renderer/kit/core/types.ts'

interface StackedDialog {
  stack: number
  readonly children: Set<StackedDialog>
  recount(): void
  close(): void
}

const dialogOfLayer = new WeakMap<PopupLayer, StackedDialog>()

interface StackNeeds {
  /** Tells what has changed. */
  update(state: { nested?: boolean; stack?: number }): void
  close(): void
}

export function createDialogStack({ update, close }: StackNeeds) {
  let parent: StackedDialog | undefined
  const me: StackedDialog = {
    stack: 0,
    children: new Set(),
    close,
    recount() {
      const stack = Math.max(0, ...[...me.children].map((child) => child.stack + 1))
      if (stack === me.stack) return
      me.stack = stack
      update({ stack })
      parent?.recount()
    },
  }

  function leave() {
    parent?.children.delete(me)
    parent?.recount()
    parent = undefined
  }

  return {
    leave,
    shown(layer: PopupLayer) {
      dialogOfLayer.set(layer, me)
      leave()
      for (let at = layer.parent; at && !parent; at = at.parent) parent = dialogOfLayer.get(at)
      parent?.children.add(me)
      parent?.recount()
      update({ nested: !!parent })
    },
    /** What was opened from a dialog goes with it. */
    closed() {
      for (const child of [...me.children]) child.close()
      leave()
    },
  }
}
