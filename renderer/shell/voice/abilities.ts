/** What this computer's Engine hears and speaks with. One answer serves all who want to know it. */
import { useCallback, useSyncExternalStore } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { EngineVoice } from '#core/engine/voice.ts'
import { createSignal, type Off } from '#core/signal.ts'
import { keepConfigRead } from '#renderer/foundation/engine/configChanged.ts'
import { look } from '#renderer/foundation/failure/ask.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { ownerOf } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'

interface Reader {
  voice: EngineVoice | null
  /** Asks now, whoever is asking already. */
  read(): Promise<void>
  follow(changed: () => void): Off
}

function createReader(api: HostApi): Reader {
  const changed = createSignal()
  let reading = 0
  let stop: Off = () => {}
  const reader: Reader = {
    voice: null,
    async read() {
      const turn = ++reading
      const voice = await look(api, 'GET /v1/voice')
      // What can't be read now was still true a moment ago.
      if (turn !== reading || !voice || JSON.stringify(voice) === JSON.stringify(reader.voice)) return
      reader.voice = voice
      changed.tell()
    },
    follow(hear) {
      if (changed.listeners === 0) stop = keepConfigRead(() => void reader.read())
      const off = changed.on(hear)
      return () => {
        off()
        if (changed.listeners === 0) stop()
      }
    },
  }
  return reader
}

/** Another person, folder or Engine may have others. */
const readers = new WeakMap<HostApi, Map<string, Reader>>()

function readerFor(api: HostApi, owner: string): Reader {
  const known = readers.get(api) ?? new Map<string, Reader>()
  readers.set(api, known)
  const reader = known.get(owner) ?? createReader(api)
  known.set(owner, reader)
  return reader
}

const never = () => () => {}

/** Null until it is known, and where no Engine of this computer is ready. */
export function useVoice(): { voice: EngineVoice | null; read(): Promise<void> } {
  const api = useHost(({ api }) => api)
  const owner = useHost(({ state }) =>
    HOST_CAN.thisComputer && state.engine.state === 'ready' ? ownerOf(state) : null,
  )
  const reader = owner === null ? null : readerFor(api, owner)
  const voice = useSyncExternalStore(reader?.follow ?? never, () => reader?.voice ?? null)
  const read = useCallback(async () => reader?.read(), [reader])
  return { voice, read }
}
