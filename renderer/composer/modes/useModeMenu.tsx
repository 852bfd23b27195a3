import { type ReactNode, useEffect, useState } from 'react'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { subscribeModeAnnouncements, takeAnnouncedMode } from './announcements.ts'
import { loadModes, type ModeCatalog } from './catalog.ts'
import { ModeMenu } from './ModeMenu.tsx'
import { MODE_STANDARD } from './texts.ts'

const introductionMs = 950

/** Null until the first reading has ended. Whoever announces a mode may have just made it available. */
export function useModes(api: EngineHost, enabled: boolean): ModeCatalog | null {
  const [catalog, setCatalog] = useState<ModeCatalog | null>(null)
  useEffect(() => {
    if (!enabled) return
    const begin = latest()
    async function load() {
      const isLatest = begin()
      const found = await loadModes(api)
      if (isLatest()) setCatalog(found)
    }
    void load()
    const off = subscribeModeAnnouncements(() => void load())
    return () => {
      begin()
      off()
    }
  }, [api, enabled])
  return catalog
}

interface ModeMenuWishes {
  /** Why only the standard mode can be had. */
  blocked?: string | null
  size?: 'default' | 'chip'
}

/** The mode that the next conversation begins in, as far as the Engine is to be told; and the menu, where there is a choice. */
export function useModeMenu({ blocked = null, size = 'default' }: ModeMenuWishes = {}): {
  mode: string | undefined
  menu: ReactNode
} {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const catalog = useModes(api, isReady)
  const [chosen, setChosen] = useState<string | null>(null)
  /** Another object for each announcement. */
  const [introduction, setIntroduction] = useState<object | null>(null)

  useEffect(() => {
    function take() {
      const id = takeAnnouncedMode()
      if (id === null) return
      setChosen(id)
      setIntroduction({})
    }
    take()
    return subscribeModeAnnouncements(take)
  }, [])

  useEffect(() => {
    if (!introduction) return
    const timer = setTimeout(() => setIntroduction(null), introductionMs)
    return () => clearTimeout(timer)
  }, [introduction])

  if (!catalog) return { mode: undefined, menu: null }
  const { modes, source } = catalog
  const value = blocked
    ? MODE_STANDARD
    : (modes.find(({ id, available }) => id === chosen && available)?.id ?? catalog.default)
  const hasChoice = modes.length > 1 || value !== catalog.default
  return {
    mode: source === 'engine' ? value : undefined,
    menu: hasChoice ? (
      <ModeMenu {...{ modes, value, blocked, size }} introduced={introduction !== null} onChange={setChosen} />
    ) : null,
  }
}
