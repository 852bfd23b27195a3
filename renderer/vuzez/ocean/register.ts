/*
 * Puts the ocean layer and the atmosphere hook into their slots, as an effect of being imported.
 */
import * as conversation from '#renderer/composer/view/slots.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { OceanSlot } from '#renderer/shell/slots.ts'
import { useOceanAtmosphere } from './atmosphere.ts'
import { OceanLayer } from './OceanLayer.tsx'

fill(OceanSlot, OceanLayer)
fill(conversation.useOceanAtmosphere, () => useOceanAtmosphere())
