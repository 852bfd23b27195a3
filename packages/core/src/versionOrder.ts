/** The order of versions, by the rules of Semantic Versioning 2.0.0. "v2" and "1.4" count too. */

/** "v1.2.0", whether or not it is written with a "v". */
export const versionLabel = (version: string): string => `v${version.replace(/^v/i, '')}`

interface Version {
  numbers: number[]
  /** "beta.2" has two. */
  prerelease: string[]
}

const pattern = /^v?(\d+)(?:\.(\d+))?(?:\.(\d+))?(?:-([a-z0-9.-]+))?$/i

export function parseVersion(text: string | null | undefined): Version | null {
  const found = pattern.exec(text?.trim().replace(/\+.*$/s, '') ?? '')
  if (!found) return null
  const [, major, minor = 0, patch = 0, prerelease] = found
  return { numbers: [major, minor, patch].map(Number), prerelease: prerelease?.split('.') ?? [] }
}

/** Above 0 when `a` is the newer one; null when one of them is no version. */
export function compareVersions(a: string | null | undefined, b: string | null | undefined): number | null {
  const [one, other] = [parseVersion(a), parseVersion(b)]
  if (!one || !other) return null
  for (const [at, number] of one.numbers.entries()) {
    if (number !== other.numbers[at]) return Math.sign(number - other.numbers[at]!)
  }
  // What comes before a version is older than it.
  if (one.prerelease.length === 0 || other.prerelease.length === 0) {
    return Math.sign(other.prerelease.length - one.prerelease.length)
  }
  return comparePrereleases(one.prerelease, other.prerelease)
}

function comparePrereleases(a: readonly string[], b: readonly string[]): number {
  for (const [at, one] of a.entries()) {
    const other = b[at]
    if (other === undefined) return 1
    if (one === other) continue
    const [isNumber, isOtherNumber] = [/^\d+$/.test(one), /^\d+$/.test(other)]
    if (isNumber !== isOtherNumber) return isNumber ? -1 : 1
    const isLarger = isNumber ? Number(one) > Number(other) : one > other
    if (!isNumber || Number(one) !== Number(other)) return isLarger ? 1 : -1
  }
  return a.length < b.length ? -1 : 0
}

export const isNewerVersion = (a: string | null | undefined, b: string | null | undefined): boolean =>
  (compareVersions(a, b) ?? 0) > 0
