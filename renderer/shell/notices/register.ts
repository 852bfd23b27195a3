/*
 * Loading this module is enough to put the services in place.
 */
import { fill } from '#renderer/foundation/slots.ts'
import { ShellServicesSlot } from '#renderer/shell/slots.ts'
import { ShellServices } from './ShellServices.tsx'

fill(ShellServicesSlot, ShellServices)
