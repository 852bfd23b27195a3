/*
 * Reads the limit and the use from a record that may be absent, and turns both into a percentage.
 */
import type { OrgUsageCap } from '#renderer/settings/organization/records.ts'

export const limitOf = (usage: OrgUsageCap | null): number | null => usage?.cap?.monthlyRequestLimit ?? null
export const requestsOf = (usage: OrgUsageCap | null): number => usage?.period?.used?.requests ?? 0
/**
 * 1,500 of 1,000 would be 150 and is held at 100. The limit must not be 0.
 */
export const percentageOf = (used: number, limit: number): number => Math.min(100, Math.round((used / limit) * 100))
