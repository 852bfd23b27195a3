import { AddMenu as Slot } from '#renderer/composer/box/slots.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { AddMenu } from './AddMenu.tsx'

// It is the first thing in its row, which would move if it came late.
fill(Slot, AddMenu)
