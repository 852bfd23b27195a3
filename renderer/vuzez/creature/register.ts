import { CompanionHero } from '#renderer/composer/home/slots.ts'
import * as foundation from '#renderer/foundation/slots.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { fillRestingCreature } from '#renderer/kit/errors/restingCreature.ts'
import { Creature } from '#renderer/shell/slots.ts'
import { HomeCreature, RestingCreature, SeatedCreature } from './seats.tsx'
import { setVuzezSignal } from './signal.ts'

fill(foundation.setVuzezSignal, setVuzezSignal)
fill(Creature, SeatedCreature)
fill(CompanionHero, HomeCreature)
fillRestingCreature(RestingCreature)
