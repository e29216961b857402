// Where the services are whose shared links can be imported.

/** The hosts of links that a record can name as its source. */
export const sharedLinkHosts = {
  dropbox: ['dropbox.com', 'www.dropbox.com'],
  google: ['drive.google.com'],
  frameio: ['f.io', 'next.frame.io'],
} as const satisfies Readonly<Record<string, readonly string[]>>;

export type Provider = keyof typeof sharedLinkHosts;
/** Those that hand out a file at an address; a review has to be read from its page. */
export type FileProvider = Exclude<Provider, 'frameio'>;

export const driveHost = 'drive.google.com';
export const docsHost = 'docs.google.com';
export const mailHost = 'mail.google.com';
/** Their redirects wrap the addresses of what they have found. */
export const searchHosts: readonly string[] = ['google.com', 'www.google.com'];

export const [shortReviewHost, reviewHost] = sharedLinkHosts.frameio;

/** Where a download may come from; an entry that begins with a point stands for the host and all below it. */
export const downloadHosts: Readonly<Record<FileProvider, readonly string[]>> = {
  dropbox: ['.dropbox.com', '.dropboxusercontent.com'],
  google: [driveHost, 'drive.usercontent.google.com', '.googleusercontent.com'],
};

/** In the same form. */
export const meetingHosts: readonly string[] = ['.zoom.us', 'meet.google.com', 'teams.microsoft.com', 'teams.live.com'];

export const isAmong = (hosts: readonly string[], host: string): boolean =>
  hosts.some((known) => (known.startsWith('.') ? `.${host}`.endsWith(known) : host === known));
