/*
 * Turns the accordion and collapsible definitions into React components, each with its default
 * element; an accordion header is an `h3`, and the triggers are buttons.
 */
import { createParts } from '#renderer/kit/core/react/createParts.ts'
import { accordion } from './accordion.ts'
import { collapsible } from './collapsible.ts'

export const {
  Root: AccordionRoot,
  Item: AccordionItem,
  Header: AccordionHeader,
  Trigger: AccordionTrigger,
  Panel: AccordionPanel,
} = createParts(accordion, { root: 'div', item: 'div', header: 'h3', trigger: 'button', panel: 'div' })

export const {
  Root: CollapsibleRoot,
  Trigger: CollapsibleTrigger,
  Panel: CollapsiblePanel,
} = createParts(collapsible, { root: 'div', trigger: 'button', panel: 'div' })
