/*
 * Opens file dialogs through the desktop portal on D-Bus. The call that opens the dialog doesn't
 * carry the user's choice: that arrives later as a signal from a request object whose path is
 * computed here beforehand. A promise joins the two, and it is rejected if the bus or the portal
 * goes away first.
 */
import { randomBytes } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import type { FileDialogOptions } from '../../types';
import { type BusConnection, whenAborted } from './bus';
import { caseInsensitivePattern } from './dialog-programs';

const PORTAL = { name: 'org.freedesktop.portal.Desktop', path: '/org/freedesktop/portal/desktop' } as const;
const CHOOSER = { ...PORTAL, interface: 'org.freedesktop.portal.FileChooser' } as const;
const REQUEST = { ...PORTAL, interface: 'org.freedesktop.portal.Request' } as const;

/** The portal supports folders since this version, files since version 1. */
const FOLDERS_SINCE = 3;

/** Whether the desktop's portal offers this kind of dialog. */
export async function portalSupports(bus: BusConnection, { kind }: FileDialogOptions): Promise<boolean> {
  // A failed read counts as version 0, which is too low for both kinds of dialog.
  const version = await bus.getProperty(CHOOSER, 'version').catch(() => 0);
  return typeof version === 'number' && version >= (kind === 'file' ? 1 : FOLDERS_SINCE);
}

/** Lets the user choose files in the desktop's own dialog. */
export async function chooseWithPortal(
  bus: BusConnection,
  options: FileDialogOptions,
): Promise<readonly string[]> {
  const { Variant } = bus.library;
  // The random token makes the request path unique, so answers to other dialogs are ignored. With
  // the bus name ":1.42", the path ends in "request/1_42/" and the token.
  const token = `vezorivarive${randomBytes(8).toString('hex')}`;
  const portalOptions = {
    handle_token: new Variant('s', token),
    multiple: new Variant('b', options.multiple ?? false),
    directory: new Variant('b', options.kind !== 'file'),
    ...(options.buttonLabel && { accept_label: new Variant('s', options.buttonLabel.replaceAll('_', '__')) }),
    ...(options.startIn && { current_folder: new Variant('ay', Buffer.from(`${options.startIn}\0`)) }),
    ...(options.filters?.length && {
      filters: new Variant(
        'a(sa(us))',
        options.filters.map(({ name, extensions }) => [
          name,
          extensions.map((each) => [0, caseInsensitivePattern(each)]),
        ]),
      ),
    }),
  };

  // The answer is a separate signal, which may arrive before the call returns.
  const path = `${PORTAL.path}/request/${bus.name.slice(1).replaceAll('.', '_')}/${token}`;
  let answer: (body: readonly unknown[]) => void = () => {};
  let handleEnd = () => {};
  const answered = new Promise<readonly unknown[]>((resolve, reject) => {
    answer = resolve;
    handleEnd = () => reject(new Error('The file dialog has ended without an answer'));
  });
  answered.catch(() => {}); // it may be rejected before the code below awaits it
  whenAborted(bus.ended, handleEnd);
  // Both subscriptions must be in place before OpenFile is called, or a quick answer would be lost
  // and the promise would stay pending.
  const stops = [
    await bus.onSignal({ ...REQUEST, member: 'Response' }, (body, from) => from === path && answer(body)),
    await bus.watchOwner(PORTAL.name, (owner) => {
      if (!owner) handleEnd();
    }),
  ];
  try {
    await bus.call({
      ...CHOOSER,
      member: 'OpenFile',
      signature: 'ssa{sv}',
      body: ['', options.title, portalOptions],
    });
    const [outcome, results] = await answered;
    // An outcome other than 0, such as a cancelled dialog, counts as choosing nothing and is not
    // an error.
    if (outcome !== 0) return [];
    const { uris } = results as { uris?: { value: readonly string[] } };
    return (uris?.value ?? []).map((uri) => fileURLToPath(uri));
  } finally {
    // This also runs when the call or the answer fails, so that no subscription outlives its
    // dialog.
    for (const stop of stops) stop();
  }
}
