import { fill } from '#renderer/foundation/slots.ts'
import * as sidebar from '#renderer/sidebar/slots.ts'
import { CrewRow } from './CrewRow.tsx'
import { VuzezNavButton } from './VuzezNavButton.tsx'

fill(sidebar.VuzezNavButton, VuzezNavButton)
fill(sidebar.CrewSection, CrewRow)
