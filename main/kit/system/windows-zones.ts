import table from 'cldr-core/supplemental/windowsZones.json' with { type: 'json' };

/** This territory stands for the whole world. */
const WORLD = '001';

const zones = new Map(
  table.supplemental.windowsZones.mapTimezones
    .filter(({ mapZone }) => mapZone._territory === WORLD)
    .map(({ mapZone }) => [mapZone._other, mapZone._type]),
);

/** Returns the usual name of a time zone, such as "Asia/Bishkek", for the one that Windows and Outlook give it. */
export const zoneOfWindows = (name: string): string | undefined => zones.get(name);
