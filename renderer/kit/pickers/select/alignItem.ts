/** Opens the list so that the chosen row lies over the trigger: nothing moves but what is around it. */
const MARGIN = 8

interface AlignmentNeeds {
  trigger(): HTMLElement | null
  /** The chosen row. */
  item(): HTMLElement | undefined
  applies(): boolean
}

export function alignItemWithTrigger({ trigger, item, applies }: AlignmentNeeds) {
  /** From the top of the popup to the middle of the row. Kept while it is open, whatever is chosen meanwhile. */
  let distance: number | undefined

  return {
    forget() {
      distance = undefined
    },

    /** Nothing where it would not fit: then the popup stands beside its trigger like any other. */
    anchor(popup: HTMLElement): DOMRectReadOnly | null {
      const row = item()
      const rect = trigger()?.getBoundingClientRect()
      if (!row || !rect || !applies()) return null
      if (distance === undefined) {
        const { top, height } = row.getBoundingClientRect()
        distance = top + height / 2 - popup.getBoundingClientRect().top
      }
      const top = rect.top + rect.height / 2 - distance
      const room = popup.ownerDocument.documentElement.clientHeight - MARGIN
      if (top < MARGIN || top + popup.offsetHeight > room) return null
      return new DOMRectReadOnly(rect.left, top, rect.width, 0)
    },
  }
}
