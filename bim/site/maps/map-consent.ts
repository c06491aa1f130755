/// What the person allowed in this browser. A map service learns where a building stands, so nothing is asked before
/// the person switches a map on: for maps altogether, and once for each service in each project. A file that somebody
/// sends can bring map layers with it, but never this.

const KEY = 'halvyn.maps';
const MOST = 300;

interface Kept {
  internet: boolean;
  services: string[]; // "project origin", the newest last
}

function read(): Kept {
  try {
    const kept = JSON.parse(localStorage.getItem(KEY) ?? '{}') as Partial<Kept> | null;
    return { internet: kept?.internet === true, services: Array.isArray(kept?.services) ? kept.services.filter((each) => typeof each === 'string') : [] };
  } catch {
    return { internet: false, services: [] };
  }
}

export class MapConsent {
  private kept = read();

  get internet(): boolean {
    return this.kept.internet;
  }

  set internet(on: boolean) {
    this.keep({ ...read(), internet: on });
  }

  allows(project: string, address: string): boolean {
    return this.kept.services.includes(nameOf(project, address));
  }

  allow(project: string, address: string): void {
    const name = nameOf(project, address);
    const { internet, services } = read();
    this.keep({ internet, services: [...services.filter((each) => each !== name), name].slice(-MOST) });
  }

  private keep(kept: Kept): void {
    this.kept = kept;
    try {
      localStorage.setItem(KEY, JSON.stringify(kept));
    } catch {
      // a private window keeps it for this page only
    }
  }
}

export const originOf = (address: string): string => {
  const plain = address.replace(/\{[^{}]*\}/g, '0');
  return URL.canParse(plain) ? new URL(plain).origin : '';
};

/// The server of an address, as people name it.
export const hostOf = (address: string): string => originOf(address).replace(/^https?:\/\//, '');

const nameOf = (project: string, address: string) => `${project} ${originOf(address)}`;
