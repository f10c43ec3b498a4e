/** What the rest of the application knows of the desktop: windows, sessions, messages and system services. */

export interface Size {
  width: number;
  height: number;
}

export interface Bounds extends Size {
  x: number;
  y: number;
}

export interface Display {
  bounds: Bounds;
  /** The display without task bars and docks. */
  workArea: Bounds;
  isPrimary: boolean;
}

export interface WindowOptions {
  /**
   * The browser session. Windows of one session share cookies and storage, which last between starts.
   * Absent: the application's own session, for its own pages.
   */
  session?: string;
  /**
   * The script that runs before an application page and publishes its bridge. Only windows with a bridge can send
   * messages; they show the application's own page files and nothing else.
   */
  bridge?: string;
  /** False: the window is made hidden and shown by `show`. Default true. */
  show?: boolean;
  /** A hidden worker: never shown, in no task bar, and no reason to keep the application running. */
  background?: boolean;
  /** Without a place the window opens in the middle of the main display, and no larger than there is room for. */
  bounds?: Partial<Bounds>;
  minimumSize?: Size;
  frame?: boolean;
  resizable?: boolean;
  /** False: without a maximise button, where the system lets a program take it away. */
  maximizable?: boolean;
  alwaysOnTop?: boolean;
  skipTaskbar?: boolean;
  /** The native title. Pages cannot change it. */
  title?: string;
  /**
   * The domains of the site that the title names. The window has no address bar: of a page that lies elsewhere, or comes
   * unencrypted, the title begins with the address.
   */
  titleDomains?: string[];
  /** What happens when a page asks for another window. Default "deny". */
  popups?: 'deny' | 'allow';
}

export interface LoadFailure {
  url: string;
  /** As the browser names it: "ERR_NAME_NOT_RESOLVED", "ERR_TIMED_OUT". */
  code: string;
  description: string;
  isMainFrame: boolean;
}

export interface WindowEvents {
  closed: [];
  /** The window's first page has painted. */
  'ready-to-show': [];
  'load-finished': [];
  'load-failed': [failure: LoadFailure];
  /** The page's process crashed or was killed. */
  'page-gone': [reason: string];
  moved: [];
  'left-full-screen': [];
}

export interface SessionResponse {
  status: number;
  /** The address after redirects. */
  url: string;
  headers: Record<string, string>;
  body: Buffer;
}

/** How one of a page's scripts was answered. */
export interface ScriptAnswer {
  /** The address, and what was sent there if it is the page's own site: pages ask for the same in the same words. */
  asked: string;
  /**
   * Whether it is a further script, the page of a frame, or something of another site, such as a token: then the page can ask for more. They can
   * come from anywhere, and none is told as refused.
   */
  canAsk: boolean;
  /** Whether another site was asked for it, by a script. Most of what pages ask there only tells of the visitor. */
  isElsewhere?: boolean;
  /** The HTTP status; 0 where no answer came, null while it is awaited. */
  status: number | null;
  /** How many bytes of it have come. */
  size: number;
}

/**
 * One native window with one page. It can be used as soon as it is made: commands wait until the window exists.
 * Questions about its state answer at once. Commands to a window that has gone reject with its name.
 */
export interface AppWindow {
  readonly id: number;
  readonly session: string;
  isDestroyed(): boolean;
  isVisible(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isFullScreen(): boolean;
  /** All bounds and sizes of windows are those of the whole window, with its frame. */
  getBounds(): Bounds;
  /** The address of the page in the window, after redirects; empty when it could not be loaded. */
  getUrl(): string;
  isLoading(): boolean;
  /**
   * How its own site has answered what the page's scripts have asked it since it was loaded, in this order. Knows only of requests that have
   * begun since this was first called.
   */
  getAnswers(): Promise<ScriptAnswer[]>;

  /**
   * Resolves when the page has loaded; rejects with a `LoadError` (the browser's code and the redacted address),
   * after 90 seconds with ERR_TIMED_OUT.
   */
  load(url: string, options?: { timeoutMs?: number }): Promise<void>;
  /** Loads one of the application's own page files. */
  loadFile(path: string): Promise<void>;
  stopLoading(): Promise<void>;
  /**
   * Runs one expression in the page and waits for its promise; the value is copied out as plain data. A throw in the
   * page rejects with a `ScriptError`.
   */
  runScript<T = unknown>(expression: string, userGesture?: boolean): Promise<T>;
  /** Makes a GET with the session's cookies, without loading anything in the window. */
  fetch(url: string, options?: { headers?: Record<string, string>; timeoutMs?: number }): Promise<SessionResponse>;
  /** Lets the page read a file of this computer, and resolves with the address that the page has for it. */
  lendFile(path: string): Promise<string>;
  /** The page as a single-file web archive. */
  saveArchive(): Promise<string>;

  getUserAgent(): Promise<string>;
  /** Takes effect from the next load. */
  setUserAgent(userAgent: string): Promise<void>;

  show(): Promise<void>;
  /** Shows the window without taking the focus. */
  showInactive(): Promise<void>;
  hide(): Promise<void>;
  /** Brings the window to the front and gives it the keyboard. */
  focus(): Promise<void>;
  restore(): Promise<void>;
  setFullScreen(fullScreen: boolean): Promise<void>;
  setBounds(bounds: Partial<Bounds>): Promise<void>;
  setMinimumSize(size: Size): Promise<void>;
  setTitle(title: string): Promise<void>;
  /** Closes the window and resolves when it has gone; does nothing when it already has. */
  close(): Promise<void>;

  /** Pushes a message to the page's bridge. Dropped when the window has gone or its page is not loaded. */
  send(channel: string, ...payload: unknown[]): void;
  /** Returns the function that removes the listener. */
  on<E extends keyof WindowEvents>(event: E, listener: (...args: WindowEvents[E]) => void): () => void;
}

/** Who sent a message, as the browser reports it and not as the page says. */
export interface MessageSender {
  window: AppWindow;
  frame: { isMain: boolean; url: string };
}

/** The bridge script's own end of the message channel: the free variable `port` of that script. */
export interface BridgePort {
  request(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  subscribe(channel: string, listener: (...payload: unknown[]) => void): () => void;
}

export interface SchemeResponse {
  status: number;
  headers: Record<string, string>;
  body: Buffer;
}

export interface ApplicationEvents {
  /** Another launch with the same data folder, which has ended itself. */
  'second-launch': [];
  /** No window is left but hidden workers. */
  'all-windows-closed': [];
  /** The browser of the application's own windows has crashed. Who hears of it ends the application. */
  'browser-lost': [];
}

export interface NotificationOptions {
  title: string;
  body: string;
  onClick?: () => void;
}

export interface FileToSave {
  /** The name that the dialog proposes. */
  name: string;
  /** Texts are written as UTF-8. */
  content: string | Buffer;
}

export interface PrintOptions {
  landscape?: boolean;
  printBackground?: boolean;
  /** The width of the page that lays the document out, in pixels. */
  viewport?: Size;
}
