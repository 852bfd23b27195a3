/**
 * The events that React delivers, with the props that hear them. It calls them where the page's own handlers run, which
 * can then come first. All others are heard on the element itself.
 */
export const EVENT_PROP_NAMES = {
  click: 'onClick',
  keydown: 'onKeyDown',
  keyup: 'onKeyUp',
  contextmenu: 'onContextMenu',
  pointerdown: 'onPointerDown',
  mousedown: 'onMouseDown',
  pointerup: 'onPointerUp',
  pointermove: 'onPointerMove',
  dblclick: 'onDoubleClick',
  focusin: 'onFocus',
  focusout: 'onBlur',
  input: 'onChange',
  submit: 'onSubmit',
} as const

export const isRenderedEvent = (type: string): type is keyof typeof EVENT_PROP_NAMES =>
  Object.hasOwn(EVENT_PROP_NAMES, type)
