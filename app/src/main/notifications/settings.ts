/*
 * Turns whatever a page sends or the store holds into complete notification settings.
 * mergeSettings takes each rule in two steps: readRule lays the given fields over those of
 * DEFAULT_SETTINGS, then every field is converted and brought into its range. One bad field
 * therefore costs only itself, and the rest of the input survives. The result is built anew each
 * time.
 */
import type { NotificationRule, NotificationSettings } from '../../shared/notifications.ts';
import { numberValue } from '../common/numbers.ts';
import { type RawRecord, toRecord } from '../database/assetDb/helpers.ts';

/**
 * Applied after sorting, so of a longer list the smallest values stay.
 */
const MOST_VALUES = 30;
const EARNINGS_MODES = ['always', '50', '100', 'custom'] as const;

/**
 * The freeze reaches only the top level: the rules and lists inside can still be changed, so they
 * must be copied before they are handed out. The keys count too, since readRule takes over only
 * fields that are named here.
 */
export const DEFAULT_SETTINGS = Object.freeze<NotificationSettings>({
  enabled: true,
  nativeEnabled: false,
  collectionBreakEven: { enabled: false, approachingEnabled: false, approachingPercent: 90 },
  newBestSeller: { enabled: false, metric: 'earnings', period: 'month' },
  assetMilestones: { enabled: false, earnings: [10, 50, 100, 500, 1000], downloads: [10, 50, 100, 500, 1000] },
  revenueChange: { enabled: false, monthly: true, halfYearly: true, percentage: 30, minimumAmount: 20 },
  portfolioHealth: { enabled: false, thresholds: [10, 20] },
  keywordVisibility: { enabled: false, declinePercentage: 50 },
  agencyEarnings: { enabled: false, mode: 'always', customAmount: 50 },
  portfolioSize: { enabled: false, step: 10_000 },
  lifetimeEarnings: { enabled: false, step: 10_000 },
  lifetimeDownloads: { enabled: false, step: 10_000 },
});

/** Settings as they can be used, of whatever a page has sent or the store holds. What is missing has its default. */
export function mergeSettings(input: unknown): NotificationSettings {
  // The main switch comes out as true whatever the input says. Where `||` follows numberValue, a 0
  // gives way to the default, while a negative number is raised to the lower bound: an
  // approachingPercent of 0 becomes 90, -5 becomes 1 and 120 becomes 99. The two amounts use
  // Math.max alone, so 0 remains a valid choice there.
  const given = toRecord(input);
  const collections = readRule(given, 'collectionBreakEven');
  const bestSeller = readRule(given, 'newBestSeller');
  const milestones = readRule(given, 'assetMilestones');
  const revenue = readRule(given, 'revenueChange');
  const health = readRule(given, 'portfolioHealth');
  const keywords = readRule(given, 'keywordVisibility');
  const earnings = readRule(given, 'agencyEarnings');
  return {
    enabled: true,
    nativeEnabled: Boolean(readOwn(given, 'nativeEnabled')),
    collectionBreakEven: {
      enabled: Boolean(collections.enabled),
      approachingEnabled: Boolean(collections.approachingEnabled),
      approachingPercent: limit(numberValue(collections.approachingPercent) || 90, 99),
    },
    newBestSeller: {
      enabled: Boolean(bestSeller.enabled),
      metric: bestSeller.metric === 'downloads' ? 'downloads' : 'earnings',
      period: bestSeller.period === 'lifetime' ? 'lifetime' : 'month',
    },
    assetMilestones: {
      enabled: Boolean(milestones.enabled),
      earnings: uniqueNumbers(milestones.earnings, DEFAULT_SETTINGS.assetMilestones.earnings),
      downloads: uniqueNumbers(milestones.downloads, DEFAULT_SETTINGS.assetMilestones.downloads),
    },
    revenueChange: {
      enabled: Boolean(revenue.enabled),
      monthly: Boolean(revenue.monthly),
      halfYearly: Boolean(revenue.halfYearly),
      percentage: limit(numberValue(revenue.percentage) || 30, 1000),
      minimumAmount: Math.max(numberValue(revenue.minimumAmount), 0),
    },
    portfolioHealth: {
      enabled: Boolean(health.enabled),
      thresholds: uniqueNumbers(health.thresholds, DEFAULT_SETTINGS.portfolioHealth.thresholds)
        .map(threshold => Math.min(threshold, 100)),
    },
    keywordVisibility: {
      enabled: Boolean(keywords.enabled),
      declinePercentage: limit(numberValue(keywords.declinePercentage) || 50, 100),
    },
    agencyEarnings: {
      enabled: Boolean(earnings.enabled),
      mode: EARNINGS_MODES.find(mode => mode === earnings.mode) ?? 'always',
      customAmount: Math.max(numberValue(earnings.customAmount), 0),
    },
    portfolioSize: readMilestones(given, 'portfolioSize', 1),
    lifetimeEarnings: readMilestones(given, 'lifetimeEarnings', 0.01),
    lifetimeDownloads: readMilestones(given, 'lifetimeDownloads', 1),
  };
}

/** The positive numbers of a list, or of a text with commas, each once and in order. */
export function uniqueNumbers(values: unknown, fallback: readonly number[]): number[] {
  const list: unknown[] = Array.isArray(values) ? values : String(values ?? '').split(',');
  // Sorting needs the comparison, because the default order is that of text, with 100 before 20.
  // The list [50, 10, 50, -1] becomes [10, 50].
  const numbers = [...new Set(list.map(numberValue))].filter(value => value > 0).sort((one, other) => one - other);
  // A list without a positive number counts as not given, so it can't be emptied. The fallback is
  // copied, since callers pass the shared default lists.
  return numbers.length > 0 ? numbers.slice(0, MOST_VALUES) : [...fallback];
}

/** The rule's own fields and no others, so that a broken entry leaves the defaults. */
function readRule<Rule extends NotificationRule>(
  given: RawRecord, rule: Rule,
): Record<keyof NotificationSettings[Rule], unknown> {
  const fields = toRecord(readOwn(given, rule));
  // Walks through the default's fields, so unknown ones in the input are dropped. A field that is
  // present with null keeps null and doesn't get the default; the conversions in mergeSettings
  // deal with it.
  return Object.fromEntries(Object.entries(DEFAULT_SETTINGS[rule]).map(([field, value]) => (
    [field, Object.hasOwn(fields, field) ? fields[field] : value]
  ))) as Record<keyof NotificationSettings[Rule], unknown>;
}

/**
 * `least` keeps the step above zero: 1 where things are counted, 0.01 for earnings. A step of 0
 * becomes 10,000, one of -5 becomes `least`.
 */
function readMilestones(
  given: RawRecord, rule: 'portfolioSize' | 'lifetimeEarnings' | 'lifetimeDownloads', least: number,
): { enabled: boolean; step: number } {
  const { enabled, step } = readRule(given, rule);
  return { enabled: Boolean(enabled), step: Math.max(numberValue(step) || 10_000, least) };
}

function readOwn(record: RawRecord, field: string): unknown {
  return Object.hasOwn(record, field) ? record[field] : undefined;
}

/**
 * NaN would pass through both comparisons, so callers replace it with `||` first.
 */
function limit(value: number, most: number): number {
  return Math.min(Math.max(value, 1), most);
}
