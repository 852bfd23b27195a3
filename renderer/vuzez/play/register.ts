/*
 * Importing this module puts CompanionHero into its place on the home page.
 */
import * as home from '#renderer/composer/home/slots.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { CompanionHero } from './CompanionHero.tsx'

fill(home.CompanionHero, CompanionHero)
