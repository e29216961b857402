// The feed of new versions: a folder of static files at some address.

import { type Release, verifyEnvelope, verifyMacEnvelope } from './manifest.ts';

export type Feed = {
  /** Where the installers lie; ends in a slash. */
  url: string;
  publicKey: string;
  releaseChannel?: string;
};

export class SignedUpdateProvider {
  readonly feed: Feed;
  protected readonly manifest: string = '../latest.json';

  constructor(feed: Feed) {
    this.feed = feed;
  }

  async getLatestVersion(): Promise<Release> {
    const address = new URL(this.manifest, this.feed.url);
    // No cache answers.
    address.searchParams.set('check', String(Date.now()));
    const answer = await fetch(address, { redirect: 'error', signal: AbortSignal.timeout(30_000) });
    if (!answer.ok) throw new Error(`The feed has answered ${answer.status}.`);
    return this.read(await answer.text());
  }

  protected read(text: string): Release {
    return verifyEnvelope(text, this.feed.publicKey, this.feed.releaseChannel);
  }
}

export class SignedMacUpdateProvider extends SignedUpdateProvider {
  protected override readonly manifest = '../update.json';

  protected override read(text: string): Release {
    return verifyMacEnvelope(text, this.feed.publicKey);
  }
}
