/** Where the region stands. The look of what is in it belongs to the page. */
const region = '[data-slot="toast-region"]'
const at = (place: string) => `:where(${region}[data-${place}])`

export const REGION_STYLES = `@layer ui-sdk {
  :where(${region}) { position: fixed; z-index: 2147483000; display: flex; flex-direction: column; max-width: 100vw }
  ${at('side="bottom"')} { bottom: calc(var(--keyboard-inset, 0px) + env(safe-area-inset-bottom, 0px)) }
  ${at('side="top"')} { top: env(safe-area-inset-top, 0px) }
  ${at('align="start"')} { inset-inline-start: env(safe-area-inset-left, 0px) }
  ${at('align="end"')} { inset-inline-end: env(safe-area-inset-right, 0px) }
  ${at('align="center"')} { left: 50%; translate: -50% }
  :where(${region} > ol) { margin: 0; padding: 0; list-style: none }
}`
