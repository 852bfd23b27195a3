import { slot } from '#renderer/foundation/slots.ts'

/** A hook: whether the environment of this cloud computer has a repository to publish to. */
export const useEnvironmentHasRepository = slot((_computerId: string | null): boolean => false)
