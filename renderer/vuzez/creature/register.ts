/*
 * Loading this module puts the creature's components and its signal setter into the slots that
 * other rooms hold open; it exports nothing.
 */
import * as foundation from '#renderer/foundation/slots.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { fillRestingCreature } from '#renderer/kit/errors/restingCreature.ts'
import { Creature } from '#renderer/shell/slots.ts'
import { RestingCreature, SeatedCreature } from './seats.tsx'
import { setVuzezSignal } from './signal.ts'

fill(foundation.setVuzezSignal, setVuzezSignal)
fill(Creature, SeatedCreature)
fillRestingCreature(RestingCreature)
