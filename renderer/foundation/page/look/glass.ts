/** How much of what lies behind shows through panels and menus. */
import { useSyncExternalStore } from 'react'
import { createSignal, type Off } from '#core/signal.ts'
import { followPref, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { followMoreContrast, prefersMoreContrast } from '#renderer/foundation/page/media.ts'

export const GLASS_LEVELS = ['clear', 'frosted', 'solid'] as const
export type GlassLevel = (typeof GLASS_LEVELS)[number]

export interface GlassLevelState {
  level: GlassLevel
  chosen: GlassLevel | null
  /** The system asks for more contrast, so nothing shines through whatever was chosen. */
  forced: boolean
  /** Where nothing was chosen. */
  fallback: GlassLevel
}

export const isGlassLevel = (text: unknown): text is GlassLevel => GLASS_LEVELS.includes(text as GlassLevel)

export function readGlassChoice(): GlassLevel | null {
  const text = readPref('glass')
  return isGlassLevel(text) ? text : null
}

export const isGlassForced = prefersMoreContrast

/** Linux desktops seldom blur what lies behind a window, and few have the graphics for it. */
export const glassFallback = (agent = navigator.userAgent): GlassLevel =>
  agent.includes('Linux') && !agent.includes('Android') ? 'solid' : 'frosted'

export const effectiveGlassLevel = (): GlassLevel =>
  isGlassForced() ? 'solid' : (readGlassChoice() ?? glassFallback())

export function applyGlassLevel(element: HTMLElement = document.documentElement): GlassLevel {
  const level = effectiveGlassLevel()
  element.dataset['glass'] = level
  return level
}

const changed = createSignal()
export const subscribeGlassLevel = (listener: () => void): Off => changed.on(listener)

function renew() {
  applyGlassLevel()
  changed.tell()
}

/** Null leaves it to the system. */
export function setGlassLevel(level: GlassLevel | null): void {
  writePref('glass', level)
  renew()
}

export function installGlassLevel(): Off {
  applyGlassLevel()
  const followers = [followPref('glass', renew), followMoreContrast(renew)]
  return () => {
    for (const off of followers) off()
  }
}

let last: GlassLevelState | null = null

/** The same object while nothing in it is different. */
function read(): GlassLevelState {
  const now = {
    level: effectiveGlassLevel(),
    chosen: readGlassChoice(),
    forced: isGlassForced(),
    fallback: glassFallback(),
  }
  const isSame = last && (Object.keys(now) as (keyof GlassLevelState)[]).every((name) => last?.[name] === now[name])
  return isSame && last ? last : (last = now)
}

export const useGlassLevel = (): GlassLevelState => useSyncExternalStore(subscribeGlassLevel, read)
