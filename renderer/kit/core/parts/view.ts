import type { PartRecord, PartView } from '#renderer/kit/core/types.ts'

/** A part as it will be with other props. Asking for the api wakes the instance, so that it is read only when asked. */
class PartPreview implements PartView {
  private readonly part: PartRecord
  readonly props: PartRecord['props']

  constructor(part: PartRecord, props: PartRecord['props']) {
    this.part = part
    this.props = props
  }

  get id() {
    return this.part.id
  }

  get key() {
    return this.part.key
  }

  get api() {
    return this.part.api
  }
}

export const viewOf = (part: PartRecord, props: PartRecord['props']): PartView =>
  props === part.props ? part : new PartPreview(part, props)
