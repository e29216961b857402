// The connection from this page to that of one other person. Its three lines, for microphone, camera and screen, are
// there from the start: switching one on or off only puts another track on it, and needs no new agreement. Of the two
// pages, one leads: it proposes, and proposes again when the connection breaks.

import { fields, readJson } from '../../model/reading.ts';

export type Shown = { readonly microphone: boolean; readonly camera: boolean; readonly screen: boolean };
export type Tracks = { readonly [Line in keyof Shown]: MediaStreamTrack | undefined };

/** What the two pages tell each other through the online service. */
export type Signal = { description?: RTCSessionDescriptionInit; candidates?: RTCIceCandidateInit[]; again?: true };

export type PeerLinkOptions = {
  leads: boolean;
  servers: readonly RTCIceServer[];
  own: Tracks;
  send(signal: Signal): Promise<unknown>;
  changed(): void;
};

const lines = ['microphone', 'camera', 'screen'] as const;
/** In milliseconds: before a broken connection is made anew, and before a signal that didn't get through goes again. */
const [patience, retry] = [2000, 1000];
/** In milliseconds, without a connection. After that, the two computers probably can't reach each other. */
const hope = 12_000;

export class PeerLink {
  readonly #options: PeerLinkOptions;
  readonly #peer: RTCPeerConnection;
  /** By it each tells the other what is on. */
  readonly #state: RTCDataChannel;
  #own: Tracks;
  #shown: Shown = { microphone: false, camera: false, screen: false };
  #outbox: Signal = {};
  #isSending = false;
  #closed = false;
  #repair = 0;
  #giveUp = 0;
  /** Nothing gets through in either direction, for longer than it takes to find a way. */
  isCutOff = false;
  /** One signal after the other. */
  #taking: Promise<unknown> = Promise.resolve();

  constructor(options: PeerLinkOptions) {
    this.#options = options;
    this.#own = options.own;
    const peer = new RTCPeerConnection({ iceServers: [...options.servers], bundlePolicy: 'max-bundle' });
    this.#peer = peer;
    this.#state = peer.createDataChannel('state', { negotiated: true, id: 0 });
    this.#state.onopen = () => this.#tell();
    let isHeard = false;
    this.#state.onmessage = ({ data }) => {
      // What was said before the other end was open is lost.
      if (!isHeard) this.#tell();
      isHeard = true;
      const { microphone, camera, screen } = fields(readJson(data));
      this.#shown = { microphone: microphone === true, camera: camera === true, screen: screen === true };
      options.changed();
    };
    peer.onicecandidate = ({ candidate }) => {
      if (candidate) this.#post({ candidates: [...(this.#outbox.candidates ?? []), candidate.toJSON()] });
    };
    peer.onconnectionstatechange = () => {
      this.#watch();
      options.changed();
    };
    this.#watch();
    if (!options.leads) return;
    peer.onnegotiationneeded = () => void this.#propose();
    for (const line of lines) peer.addTransceiver(line === 'microphone' ? 'audio' : 'video', { direction: 'sendrecv' });
    this.show(this.#own);
  }

  /** What the other one sends at this moment. */
  get tracks(): Tracks {
    // A short silence is no reason to take anything away.
    const isConnected = ['connected', 'disconnected'].includes(this.#peer.connectionState);
    const track = (line: number) => this.#peer.getTransceivers()[line]?.receiver.track;
    const { microphone, camera, screen } = this.#shown;
    return {
      microphone: microphone && isConnected ? track(0) : undefined,
      camera: camera && isConnected ? track(1) : undefined,
      screen: screen && isConnected ? track(2) : undefined,
    };
  }

  /** Sends these from now on. */
  show(own: Tracks): void {
    this.#own = own;
    for (const [index, { sender }] of this.#peer.getTransceivers().entries()) {
      const track = own[lines[index]!] ?? null;
      if (sender.track !== track) sender.replaceTrack(track).catch(() => {});
    }
    this.#tell();
  }

  /** With many people, each gets a smaller picture. */
  async shrinkCamera(by: number): Promise<void> {
    const sender = this.#peer.getTransceivers()[1]?.sender;
    const parameters = sender?.getParameters();
    const [encoding] = parameters?.encodings ?? [];
    if (!sender || !parameters || !encoding || (encoding.scaleResolutionDownBy ?? 1) === by) return;
    encoding.scaleResolutionDownBy = by;
    await sender.setParameters(parameters).catch(() => {});
  }

  take(signal: Signal): void {
    this.#taking = this.#taking.then(() => this.#take(signal)).catch(console.error);
  }

  close(): void {
    this.#closed = true;
    clearTimeout(this.#repair);
    clearTimeout(this.#giveUp);
    this.#peer.close();
  }

  async #take({ description, candidates = [], again }: Signal): Promise<void> {
    const peer = this.#peer;
    if (this.#closed) return;
    if (description?.type === 'offer') {
      await peer.setRemoteDescription(description);
      for (const transceiver of peer.getTransceivers()) transceiver.direction = 'sendrecv';
      this.show(this.#own);
      await peer.setLocalDescription();
      this.#post({ description: peer.localDescription!.toJSON() });
    }
    // One that comes twice answers nothing.
    if (description?.type === 'answer' && peer.signalingState === 'have-local-offer')
      await peer.setRemoteDescription(description);
    for (const candidate of candidates) await peer.addIceCandidate(candidate).catch(() => {});
    if (again && this.#options.leads) peer.restartIce();
  }

  async #propose(): Promise<void> {
    await this.#peer.setLocalDescription();
    if (this.#peer.localDescription) this.#post({ description: this.#peer.localDescription.toJSON() });
  }

  /** A network that comes back is found by looking for a way anew. */
  #watch(): void {
    clearTimeout(this.#repair);
    const { connectionState } = this.#peer;
    if (connectionState === 'connected') {
      clearTimeout(this.#giveUp);
      this.#giveUp = 0;
      this.isCutOff = false;
    } else if (!this.#closed)
      this.#giveUp ||= window.setTimeout(() => {
        this.isCutOff = true;
        this.#options.changed();
      }, hope);
    if (this.#closed || !['disconnected', 'failed'].includes(connectionState)) return;
    this.#repair = window.setTimeout(() => {
      if (this.#options.leads) this.#peer.restartIce();
      else this.#post({ again: true });
      this.#watch();
    }, patience);
  }

  #tell(): void {
    if (this.#state.readyState !== 'open') return;
    const { microphone, camera, screen } = this.#own;
    const shown: Shown = { microphone: !!microphone, camera: !!camera, screen: !!screen };
    this.#state.send(JSON.stringify(shown));
  }

  /** What comes while something is on its way travels together with the next. */
  #post(signal: Signal): void {
    Object.assign(this.#outbox, signal);
    if (!this.#isSending) void this.#send();
  }

  async #send(): Promise<void> {
    this.#isSending = true;
    // Addresses come in a swarm.
    await null;
    while (!this.#closed && Object.keys(this.#outbox).length) {
      const signal = this.#outbox;
      this.#outbox = {};
      try {
        await this.#options.send(signal);
      } catch {
        // What has come meanwhile is newer.
        const candidates = [...(signal.candidates ?? []), ...(this.#outbox.candidates ?? [])];
        this.#outbox = { ...signal, ...this.#outbox, ...(candidates.length && { candidates }) };
        await new Promise((resolve) => setTimeout(resolve, retry));
      }
    }
    this.#isSending = false;
  }
}
