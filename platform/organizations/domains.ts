/** The names on the internet that an organization has shown to be its own. */
import { randomBytes } from 'node:crypto'
import { promises as dns } from 'node:dns'
import { domainToASCII } from 'node:url'
import type { Store } from '#platform/store/store.ts'

export interface Domain {
  domain: string
  /** What must stand in a TXT record. */
  proof: string
  verified_at: string | null
}

/** The texts that somebody has put under a name. None when there is no such name, or nobody says. */
export type LookUp = (name: string) => Promise<string[]>

export const lookUpInDns: LookUp = async (name) =>
  (await new dns.Resolver({ timeout: 5000, tries: 2 }).resolveTxt(name).catch(() => [])).map((pieces) =>
    pieces.join(''),
  )

export const recordOf = (domain: string) => `_ridavuz.${domain}`

/** As it goes into an address; null when it is none. */
export function readDomain(text: string): string | null {
  const domain = domainToASCII(text.trim().toLowerCase())
  return domain.length <= 240 && /^([a-z0-9]([a-z0-9-]*[a-z0-9])?\.)+[a-z][a-z0-9-]*[a-z0-9]$/.test(domain)
    ? domain
    : null
}

export type Domains = ReturnType<typeof createDomains>

export function createDomains(store: Store) {
  const columns = 'domain, proof, verified_at'
  return {
    of: (organization: string) =>
      store.all<Domain>(`select ${columns} from organization_domains where organization = ? order by n`, organization),
    find: (organization: string, domain: string) =>
      store.get<Domain>(
        `select ${columns} from organization_domains where organization = ? and domain = ?`,
        ...[organization, domain],
      ),
    /** Anybody can begin with a name. Only one organization can show that it is theirs. */
    isTaken: (domain: string) =>
      store.get('select 1 as some from organization_domains where domain = ? and verified_at is not null', domain) !==
      undefined,
    add: (organization: string, domain: string) =>
      store.run(
        'insert into organization_domains (organization, domain, proof) values (?, ?, ?)',
        ...[organization, domain, `ridavuz-verify=${randomBytes(8).toString('hex')}`],
      ),
    verify: (organization: string, domain: string, at: string) =>
      store.run(
        'update organization_domains set verified_at = ? where organization = ? and domain = ?',
        ...[at, organization, domain],
      ),
    remove: (organization: string, domain: string) =>
      store.run('delete from organization_domains where organization = ? and domain = ?', organization, domain),
  }
}
