/*
 * Shows tabs and tables, alone and combined: tabs above, beside and apart from their content, a
 * table with a button in each row, one with notes and a narrow layout, and a page with a fixed
 * title. The constants describe tabs, columns and rows, and `Lists` holds only the id of the
 * chosen tab in each group.
 */
import { Archive, Bell, ChartLine, Terminal, Trash2, Users } from 'lucide-react';
import { useState } from 'react';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { CopyableAddress } from '../../ui/CopyableAddress';
import { IconButton } from '../../ui/IconButton';
import { Notice } from '../../ui/Notice';
import { type Column, Table } from '../../ui/Table';
import { TabPage } from '../../ui/TabPage';
import { TabPanel, Tabs } from '../../ui/Tabs';
import { Section } from './Section';

/**
 * `as const` keeps the ids as literals, from which the type of the `level` state is derived. A tab
 * added here widens that type without a further change.
 */
const LEVELS = [
  { id: 'all', label: 'All', count: 214 },
  { id: 'errors', label: 'Errors', count: 1 },
  { id: 'warnings', label: 'Warnings', count: 3 },
] as const;

/**
 * `count` may be missing and may be text such as '3/20', not only a number as in `LEVELS`.
 */
const SCREENS = [
  { id: 'performance', label: 'Performance', icon: <ChartLine /> },
  { id: 'console', label: 'Console', icon: <Terminal /> },
  { id: 'players', label: 'Players', icon: <Users />, count: '3/20' },
  { id: 'backups', label: 'Backups', icon: <Archive /> },
] as const;

/**
 * Dates and sizes are finished display texts, so the table prints them as they are and could not
 * sort by them.
 */
interface Backup {
  readonly name: string;
  readonly made: string;
  readonly size: string;
}

/**
 * The names serve as row keys and must differ. The last one is overlong to show what the name
 * column does when its text does not fit.
 */
const BACKUPS: readonly Backup[] = [
  { name: 'Before the dragon', made: 'Today, 19:02', size: '214 MB' },
  { name: 'Nightly', made: 'Yesterday, 04:00', size: '1,208 MB' },
  { name: 'A name that is much too long for the column in which it stands', made: '3 May', size: '88 MB' },
];

/**
 * The name column has no width and so takes what the fixed ones leave. The last column has no
 * header, since its buttons carry their own labels.
 */
const COLUMNS: readonly Column<Backup>[] = [
  { id: 'name', header: 'Name', cell: (backup) => <span className="font-medium">{backup.name}</span> },
  { id: 'made', header: 'Created', cell: (backup) => backup.made, width: 'w-36' },
  { id: 'size', header: 'Size', cell: (backup) => backup.size, align: 'end', width: 'w-24' },
  {
    id: 'actions',
    width: 'w-14',
    align: 'end',
    // The button is transparent until its row is hovered or it receives the keyboard focus.
    // Opacity, unlike removing it from the layout, keeps its space and leaves it reachable with
    // the Tab key. The label includes the backup's name, so that the buttons of different rows can
    // be told apart when read aloud.
    cell: (backup) => (
      <IconButton
        label={`Delete ${backup.name}`}
        className="opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
      >
        <Trash2 />
      </IconButton>
    ),
  },
];

/**
 * Here `count` is an element, which lets a tab bring its own styled badge.
 */
const PEOPLE = [
  { id: 'friends', label: 'Friends', icon: <Users /> },
  { id: 'notices', label: 'Notifications', icon: <Bell />, count: <Badge tone="solid">2</Badge> },
] as const;

interface Tunnel {
  readonly kind: string;
  readonly address: string;
  readonly port: number;
  /**
   * Present only when something is wrong with the tunnel; it decides whether the row gets a note.
   */
  readonly trouble?: string;
}

/**
 * Both rows have the same kind, so the address is used as the row key. One row has trouble and the
 * other none, to show both cases.
 */
const TUNNELS: readonly Tunnel[] = [
  { kind: 'Java (TCP)', address: 'amber-fox.joinplay.example', port: 25565 },
  {
    kind: 'Java (TCP)',
    address: 'sunday-event.joinplay.example',
    port: 25566,
    trouble: 'Disabled by Playit: unused for 60 days',
  },
];

/**
 * The id 'address' is also named by `from` in the table's note below; the two must be changed
 * together. The long Spanish header tests a text that is much wider than its `w-28` column.
 */
const TUNNEL_COLUMNS: readonly Column<Tunnel>[] = [
  { id: 'kind', header: 'Type', width: 'w-28', cell: ({ kind }) => <Badge>{kind}</Badge> },
  { id: 'address', header: 'Public address', cell: ({ address }) => <CopyableAddress address={address} /> },
  {
    id: 'port',
    header: 'Puerto local de este ordenador',
    width: 'w-28',
    align: 'end',
    cell: ({ port }) => port,
  },
];

export function Lists() {
  // The indexed type gives the union of the ids, here 'all', 'errors' and 'warnings', so a value
  // that belongs to no tab does not compile.
  const [level, setLevel] = useState<(typeof LEVELS)[number]['id']>('all');
  // Links two separate elements: `Tabs` sets it, and `TabPanel` further down reads it. The
  // `panelId` of the tabs and the `id` of the panel must both be 'people' for them to belong
  // together.
  const [people, setPeople] = useState<(typeof PEOPLE)[number]['id']>('friends');
  // Only moves the mark between the tabs: the table of backups inside stays the same whichever is
  // chosen.
  const [screen, setScreen] = useState<(typeof SCREENS)[number]['id']>('console');
  return (
    <Section title="Tabs and tables">
      <Tabs label="Level" tabs={LEVELS} value={level} onValueChange={setLevel}>
        <p className="text-muted">Tabs over their content: {level}</p>
      </Tabs>
      <Tabs label="Screen" tabs={SCREENS} value={screen} onValueChange={setScreen} orientation="vertical">
        <Table label="Backups" columns={COLUMNS} rows={BACKUPS} rowKey={(backup) => backup.name} />
      </Tabs>
      <div className="flex items-center justify-between">
        <span className="text-muted">Tabs apart from their content, one label only</span>
        <Tabs
          label="People"
          panelId="people"
          onlyChosenLabel
          tabs={PEOPLE}
          value={people}
          onValueChange={setPeople}
        />
      </div>
      <TabPanel id="people" value={people}>
        <Table
          label="Tunnels"
          columns={TUNNEL_COLUMNS}
          rows={TUNNELS}
          rowKey={({ address }) => address}
          note={{
            from: 'address',
            // Without trouble the expression gives undefined, so the first tunnel has no note; the
            // second gets a warning with the text as its title.
            text: ({ trouble }) => trouble && <Notice form="line" tone="warning" title={trouble} />,
          }}
          narrow={{
            below: 640,
            // The layout for widths below 640 puts the three columns into one block: the address
            // comes first, with kind and port beneath it. The port is named in the text here
            // because it stands without its column header.
            row: ({ address, kind, port }) => (
              <div className="flex flex-col gap-1">
                <CopyableAddress address={address} />
                <span className="flex items-center gap-3 text-xs text-muted">
                  <Badge>{kind}</Badge> Local port {port}
                </span>
              </div>
            ),
          }}
        />
      </TabPanel>
      <div className="h-72 overflow-hidden rounded-xl border bg-surface">
        <TabPage
          title="Server Settings"
          description="The title of a tab stands still, and the last rows fade"
          actions={<Button variant="main">Save Changes</Button>}
        >
          {Array.from({ length: 12 }, (_, row) => `Setting ${row + 1}`).map((row) => (
            <p key={row} className="h-10">
              {row}
            </p>
          ))}
        </TabPage>
      </div>
    </Section>
  );
}
