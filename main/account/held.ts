import type { Redaction } from '#main/secrets/redaction.ts'

export type HeldSecrets = ReturnType<typeof createHeldSecrets>

/** Keeps secrets out of all texts for as long as anybody here holds them. Several may hold the same one. */
export function createHeldSecrets({
  registerSecret,
  forgetSecret,
}: Pick<Redaction, 'registerSecret' | 'forgetSecret'>) {
  const holders = new Map<string, number>()
  return {
    holdSecret(secret: string) {
      const before = holders.get(secret) ?? 0
      holders.set(secret, before + 1)
      if (before === 0) registerSecret(secret)
    },
    releaseSecret(secret: string) {
      const left = (holders.get(secret) ?? 0) - 1
      if (left > 0) return void holders.set(secret, left)
      if (holders.delete(secret)) forgetSecret(secret)
    },
  }
}
