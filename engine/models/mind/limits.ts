/** How patient the Engine is with model services. */
export interface Limits {
  /** So long no byte may come: from a service, and from a server of the person's own, which may have to load the model. */
  silenceMs: number
  ownSilenceMs: number
  /** Before the second try. Each wait after it is twice as long. */
  firstWaitMs: number
}

export const usualLimits: Limits = { silenceMs: 90_000, ownSilenceMs: 300_000, firstWaitMs: 1000 }

/** Tests give a part of the usual patience in `RIDAVUZ_MODEL_PATIENCE`, 0.01 for example. */
export function limitsIn(environment: Record<string, string | undefined>): Limits {
  const part = Number(environment.RIDAVUZ_MODEL_PATIENCE) || 1
  const { silenceMs, ownSilenceMs, firstWaitMs } = usualLimits
  return { silenceMs: silenceMs * part, ownSilenceMs: ownSilenceMs * part, firstWaitMs: firstWaitMs * part }
}
