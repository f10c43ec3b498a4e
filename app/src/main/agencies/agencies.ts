import { AGENCY_NAMES, type AgencyConfig, type AgencyId, type AgencyTable } from '../../shared/agencies.ts';
import { addresses } from '../addresses.ts';

const { adobe, pond5, depositphotos, shutterstock, dreamstime, getty } = addresses.agencies;
const dreamstimeAccount = `${dreamstime.main}/account`;

/** The dashboard, the Agencies page and updates follow this order, the other pages `AGENCY_ORDER`. */
const agencyTable: AgencyTable = {
  adobe: {
    id: 'adobe',
    name: AGENCY_NAMES.adobe,
    partition: 'persist:adobe',
    loginUrl: `${adobe.contributor}/portfolio`,
    checkUrl: `${adobe.contributor}/`,
    authenticatedHost: hostOf(adobe.contributor),
    autoLogin: false,
  },
  pond5: {
    id: 'pond5',
    name: AGENCY_NAMES.pond5,
    partition: 'persist:pond5',
    loginUrl: `${pond5.main}/my-recent-sales`,
    checkUrl: `${pond5.main}/my-recent-sales`,
    authenticatedHost: hostOf(pond5.main),
    authenticatedPath: '/my-recent-sales',
    redirectErrorPaths: ['/null'],
    autoLogin: true,
  },
  depositphotos: {
    id: 'depositphotos',
    name: AGENCY_NAMES.depositphotos,
    partition: 'persist:depositphotos',
    loginUrl: `${depositphotos.main}/login.html`,
    checkUrl: `${depositphotos.main}/files.html`,
    authenticatedHost: hostOf(depositphotos.main),
    authenticatedPath: '/files.html',
    redirectErrorPaths: ['/', '/home.html'],
    autoLogin: true,
  },
  shutterstock: {
    id: 'shutterstock',
    name: AGENCY_NAMES.shutterstock,
    partition: 'persist:shutterstock',
    loginUrl: `${shutterstock.account}/login`,
    checkUrl: shutterstock.contributor,
    authenticatedHost: hostOf(shutterstock.contributor),
    useStandardUserAgent: true,
    autoLogin: true,
  },
  dreamstime: {
    id: 'dreamstime',
    name: AGENCY_NAMES.dreamstime,
    partition: 'persist:dreamstime',
    // Without `jump_to` the site ends a successful sign-in on its own dashboard. It wants the address unencoded.
    loginUrl: `${dreamstime.main}/login.php?jump_to=${dreamstimeAccount}`,
    checkUrl: dreamstimeAccount,
    authenticatedHost: hostOf(dreamstime.main),
    authenticatedPath: '/account',
    redirectErrorPaths: ['/'],
    useStandardUserAgent: true,
    autoLogin: true,
  },
  getty: {
    id: 'getty',
    name: AGENCY_NAMES.getty,
    partition: 'persist:getty',
    loginUrl: `${getty.contributor}/sign-in`,
    checkUrl: `${getty.contributor}/`,
    authenticatedHost: hostOf(getty.contributor),
    authenticatedPath: '/',
    authenticatedPathMode: 'exact',
    redirectHosts: [hostOf(getty.accountManagement)],
    autoLogin: true,
  },
};

export function getAgencies(): AgencyTable {
  return agencyTable;
}

export function getAgency(agencyId: string): AgencyConfig {
  if (!isAgencyId(agencyId)) throw new Error(`Unknown agency: ${agencyId}`);
  return agencyTable[agencyId];
}

export function isAgencyId(value: unknown): value is AgencyId {
  return typeof value === 'string' && Object.hasOwn(agencyTable, value);
}

function hostOf(origin: string): string {
  return new URL(origin).hostname;
}
