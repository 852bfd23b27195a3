import { fill, parseVuzezRegistry, syncCrew } from '#renderer/foundation/slots.ts'
import * as registry from './registry.ts'
import * as sync from './sync.ts'

fill(parseVuzezRegistry, registry.parseVuzezRegistry)
fill(syncCrew, sync.syncCrew)
