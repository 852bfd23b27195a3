/** Room between two lines for something that the page draws there. */
import { StateEffect, StateField } from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView, WidgetType } from '@codemirror/view'

export interface Remark {
  element: HTMLElement
  /** The end of the line below which it stands. */
  at: number
}

export const setRemark = StateEffect.define<Remark | null>()

class Room extends WidgetType {
  readonly element: HTMLElement
  constructor(element: HTMLElement) {
    super()
    this.element = element
  }
  override eq(other: Room) {
    return this.element === other.element
  }
  override toDOM() {
    return this.element
  }
  /** What is typed in there is none of the editor's business. */
  override ignoreEvent() {
    return true
  }
}

export const remarks = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(old, { effects }) {
    const given = effects.findLast((effect) => effect.is(setRemark))
    if (!given) return old
    const { value } = given
    if (!value) return Decoration.none
    return Decoration.set(Decoration.widget({ widget: new Room(value.element), block: true, side: 1 }).range(value.at))
  },
  provide: (field) => EditorView.decorations.from(field),
})
