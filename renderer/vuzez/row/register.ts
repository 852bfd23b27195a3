/*
 * Fills the sidebar's slots for the Vuzez's button and the crew when imported.
 */
import { fill } from '#renderer/foundation/slots.ts'
import * as sidebar from '#renderer/sidebar/slots.ts'
import { CrewSection } from './CrewSection.tsx'
import { VuzezNavButton } from './VuzezNavButton.tsx'

fill(sidebar.VuzezNavButton, VuzezNavButton)
fill(sidebar.CrewSection, CrewSection)
