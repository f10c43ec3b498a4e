import packageFile from '../../../../package.json' with { type: 'json' };

export const productName = packageFile.productName;
export const version = packageFile.version;
/** The releases that this build follows. */
export const updateChannel = (packageFile as { updateChannel?: string }).updateChannel ?? 'live';
