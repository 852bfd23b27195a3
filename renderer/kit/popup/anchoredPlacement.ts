/*
 * Places a popup beside an anchor. The exported strategy bundles the steps: find the anchor, merge
 * the caller's props with the defaults, and create the placement; its prepare step registers the
 * size properties only after the first paint.
 */
import { onStart } from '#renderer/kit/core/parts/lifecycle.ts'
import { registerCssProperties } from '#renderer/kit/core/page/styleSheets.ts'
import { afterFirstPaint } from '#renderer/kit/core/page/timing.ts'
import { PopupPlacement, SIZE_PROPERTIES } from './placement.ts'
import type { PlacementOptions } from './placementLayout.ts'
import type { AnchorOption, AnchorSource, ContentProps, PlacementStrategy } from './types.ts'

const nowhere = { x: 0, y: 0 }

/** A selector is looked up near the popup. One that matches nothing leaves the popup with its trigger. */
export function resolveAnchorOption(
  el: HTMLElement,
  option: AnchorOption | null | undefined,
  fallback: () => AnchorSource | null,
): AnchorSource | null {
  if (option === undefined || option === null) return fallback()
  // A ref that is still empty gives the point 0, 0 and not the fallback; elements and other anchor
  // objects pass through as they are.
  if (typeof option !== 'string') return 'current' in option ? (option.current ?? nowhere) : option
  const root = el.getRootNode()
  // Inside a shadow root the popup's own tree is searched first, then the whole document.
  const inShadow = root instanceof ShadowRoot ? root.querySelector(option) : null
  return inShadow ?? el.ownerDocument.querySelector(option)
}

/**
 * The caller's value comes first, then the default, then a fixed one. Because of ??, a sideOffset
 * of 0 stays 0 and doesn't become 4.
 */
export const placementOptionsFrom = (
  props: ContentProps,
  defaults: PlacementOptions,
  arrow: HTMLElement | null,
): PlacementOptions => ({
  side: props.side ?? defaults.side ?? 'bottom',
  align: props.align ?? defaults.align,
  sideOffset: props.sideOffset ?? defaults.sideOffset ?? 4,
  alignOffset: props.alignOffset ?? defaults.alignOffset ?? 0,
  collisionPadding: props.collisionPadding,
  arrowPadding: props.arrowPadding,
  arrow,
})

/** Beside an anchor. */
export const ANCHORED_PLACEMENT: PlacementStrategy = {
  position: (anchor, el, options) => PopupPlacement(anchor, el, options),
  prepare: () => onStart(() => afterFirstPaint(() => registerCssProperties(SIZE_PROPERTIES))),
  anchor: resolveAnchorOption,
  options: placementOptionsFrom,
}
