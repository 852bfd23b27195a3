/*
 * Importing this module puts TopBanners into TopBannersSlot.
 */
import { fill } from '#renderer/foundation/slots.ts'
import { TopBannersSlot } from '#renderer/shell/slots.ts'
import { TopBanners } from './TopBanners.tsx'

fill(TopBannersSlot, TopBanners)
