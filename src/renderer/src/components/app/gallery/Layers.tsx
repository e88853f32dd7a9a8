/*
 * Shows everything that opens above the page: menus, a tooltip, toasts and dialogs. The menu
 * button and the context menu are fed from the same `entries`. All dialogs hang on one state,
 * `openDialog`: a button sets its name, each dialog compares it with its own, and `close` clears
 * it. The toasts need no state here, since they are raised by calls to sonner.
 */
import { Copy, Ellipsis, FolderOpen, Pin, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { Button } from '../../ui/Button';
import { CodeField } from '../../ui/CodeField';
import { ContextMenu } from '../../ui/ContextMenu';
import { Dialog } from '../../ui/Dialog';
import { Field } from '../../ui/Field';
import { IconButton } from '../../ui/IconButton';
import { Menu } from '../../ui/Menu';
import type { MenuEntry } from '../../ui/menu-entries';
import { Notice } from '../../ui/Notice';
import { Picker } from '../../ui/Picker';
import { BlockPicture } from '../../ui/pictures/BlockPicture';
import { BOAT } from '../../ui/pictures/scenes';
import { Tooltip } from '../../ui/Tooltip';
import { CloseBehaviorDialog } from '../CloseBehaviorDialog';
import { Line, Section } from './Section';

/**
 * Enough options to make the picker scroll and its search useful: 200 ports from 25500 to 25699.
 * They are strings because the same text serves as value and label, and they are built once,
 * outside the component, so the array stays the same between renders.
 */
const PORTS = Array.from({ length: 200 }, (_, index) => String(25500 + index)).map((port) => ({
  value: port,
  label: port,
}));

/**
 * The state of the picker and the code field is held here and not inside the dialogs, so a chosen
 * port or a typed code is still there when the dialog is opened again.
 */
export function Layers() {
  const [isPinned, setIsPinned] = useState(true);
  // Names the one dialog to show; undefined means none. 'nested' is the exception: it keeps the
  // dialog of 'index' open as well, so that the small question lies over it. Leaving the question
  // sets 'index' again and so returns to the lower dialog.
  const [openDialog, setOpenDialog] = useState<
    'question' | 'long' | 'index' | 'sign-in' | 'nested' | 'close'
  >();
  // Must be the value of an entry in `PORTS` to be shown as chosen; '25565' is the one at index
  // 65.
  const [port, setPort] = useState('25565');
  // The field shows its error as soon as the code has six characters, whichever they are: "12345"
  // gives undefined and no error, "123456" gives the error text.
  const [code, setCode] = useState('');
  // Also passed as `onOpenChange`, where its argument is ignored: any change reported by an open
  // dialog closes it. Called from the lower dialog while 'nested' is set, it closes both.
  const close = () => setOpenDialog(undefined);

  // Has one entry of every kind the menus are shown with: heading, action, submenu, check and
  // separator. It is built on each render because the check entry reads `isPinned`, so both menus
  // show the same mark after either has changed it.
  const entries: readonly MenuEntry[] = [
    { kind: 'heading', id: 'heading', label: 'Friday Survival' },
    {
      kind: 'action',
      id: 'open',
      icon: <FolderOpen />,
      label: 'Open folder',
      shortcut: 'Ctrl+O',
      // Raises a toast so that a choice has a visible effect. Entries with an empty `onSelect` are
      // there for their looks only: the disabled one and the dangerous one.
      onSelect: () => toast('Opened'),
    },
    {
      kind: 'submenu',
      id: 'copy',
      icon: <Copy />,
      label: 'Copy address',
      entries: [
        { kind: 'action', id: 'java', label: 'Java', onSelect: () => toast('Copied') },
        { kind: 'action', id: 'bedrock', label: 'Bedrock', disabled: true, onSelect: () => {} },
      ],
    },
    {
      kind: 'check',
      id: 'pin',
      icon: <Pin />,
      label: 'Pinned',
      checked: isPinned,
      onCheckedChange: setIsPinned,
    },
    { kind: 'separator', id: 'end' },
    { kind: 'action', id: 'delete', icon: <Trash2 />, label: 'Delete', danger: true, onSelect: () => {} },
  ];

  // The dialogs stand beside the lines that open them and are rendered all the time, each with its
  // own `open`. The question comes after the dialog it covers. Their contents differ on purpose: a
  // short question, 40 lines that must scroll, a wide one with an index at the side and a fixed
  // height, and one with a picture.
  return (
    <Section title="Layers" note="Escape closes each of them and gives the focus back.">
      <Line label="Menus">
        <Menu entries={entries} align="start">
          <IconButton label="More actions">
            <Ellipsis />
          </IconButton>
        </Menu>
        <ContextMenu entries={entries}>
          <button
            type="button"
            className="h-8 rounded-lg border border-dashed border-line-strong px-3 text-muted"
          >
            Right-click here
          </button>
        </ContextMenu>
        <Tooltip text="Names the action of an icon.">
          <Button>
            <Pin /> Tooltip
          </Button>
        </Tooltip>
      </Line>
      <Line label="Dialogs">
        <Button onClick={() => setOpenDialog('question')}>A question</Button>
        <Button onClick={() => setOpenDialog('long')}>A long text</Button>
        <Button onClick={() => setOpenDialog('index')}>With an index</Button>
        <Button onClick={() => setOpenDialog('sign-in')}>With a picture</Button>
        <Button onClick={() => setOpenDialog('close')}>Closing the app</Button>
      </Line>
      <Line label="Toasts">
        <Button onClick={() => toast('Server pinned to top')}>Plain</Button>
        <Button onClick={() => toast.success('Backup created', { description: '214 MB in 3 seconds' })}>
          Success
        </Button>
        <Button onClick={() => toast.info('Your friend Mara is online')}>Info</Button>
        <Button onClick={() => toast.warning('You can pin a maximum of 4 servers')}>Warning</Button>
        <Button
          onClick={() =>
            toast.error('Failed to start server', {
              description: 'Port 25565 is in use by another program.',
              action: { label: 'Try again', onClick: () => {} },
            })
          }
        >
          Error
        </Button>
        <Button
          onClick={() => toast.loading('Downloading Paper 1.21.8', { description: '62%', duration: 3000 })}
        >
          Loading
        </Button>
      </Line>

      <Dialog
        open={openDialog === 'question'}
        onOpenChange={close}
        width="small"
        title="Delete Friday Survival?"
        description="Its world and its 12 backups go with it. This cannot be undone."
        footer={
          <>
            <Button onClick={close}>Cancel</Button>
            <Button variant="danger" onClick={close}>
              Delete server
            </Button>
          </>
        }
      />
      <Dialog open={openDialog === 'long'} onOpenChange={close} title="A long text">
        {Array.from(
          { length: 40 },
          (_, line) => `Line ${line + 1}: the dialog keeps its place and scrolls.`,
        ).map((line) => (
          <p key={line}>{line}</p>
        ))}
      </Dialog>
      <Dialog
        open={openDialog === 'index' || openDialog === 'nested'}
        onOpenChange={close}
        width="wide"
        height={674}
        title="Application Settings"
        description="The title, the index and the buttons stay in place while the content scrolls."
        side={['App Behavior', 'Automatic Updates', 'Theme'].map((name) => (
          <Button key={name} variant="quiet" className="w-full justify-start!">
            {name}
          </Button>
        ))}
        footerNote={
          <Notice form="line" tone="warning" title="You have unsaved changes!">
            {null}
          </Notice>
        }
        footer={
          <>
            <Button variant="quiet" onClick={close}>
              Discard Changes
            </Button>
            <Button variant="main" onClick={() => setOpenDialog('nested')}>
              Save Settings
            </Button>
          </>
        }
      >
        <p>One dialog over another darkens the window only once. Lists scroll in dialogs, too:</p>
        <Picker
          className="mt-3 max-w-80"
          label="Port"
          searchLabel="Search ports"
          nothingFound="No such port"
          options={PORTS}
          value={port}
          onValueChange={setPort}
        />
      </Dialog>
      <Dialog
        open={openDialog === 'nested'}
        onOpenChange={() => setOpenDialog('index')}
        width="small"
        title="Save them now?"
        footer={<Button onClick={() => setOpenDialog('index')}>Cancel</Button>}
      />
      <Dialog
        open={openDialog === 'sign-in'}
        onOpenChange={close}
        width="small"
        title="Sign In"
        description="We emailed lena@example.com. Use the magic link or enter the 6-digit code."
        picture={<BlockPicture {...BOAT} className="w-full" />}
      >
        <Field label="Code" hideLabel error={code.length === 6 ? 'This code is wrong.' : undefined}>
          <CodeField value={code} onValueChange={setCode} />
        </Field>
        <Button variant="main" size="large" className="mt-3 w-full">
          Verify
        </Button>
      </Dialog>
      <CloseBehaviorDialog open={openDialog === 'close'} onOpenChange={close} />
    </Section>
  );
}
