import { Archive, ChartLine, Terminal, Trash2, Users } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '../../ui/IconButton';
import { type Column, Table } from '../../ui/Table';
import { Tabs } from '../../ui/Tabs';
import { Section } from './Section';

const LEVELS = [
  { id: 'all', label: 'All', count: 214 },
  { id: 'errors', label: 'Errors', count: 1 },
  { id: 'warnings', label: 'Warnings', count: 3 },
] as const;

const SCREENS = [
  { id: 'performance', label: 'Performance', icon: <ChartLine /> },
  { id: 'console', label: 'Console', icon: <Terminal /> },
  { id: 'players', label: 'Players', icon: <Users />, count: '3/20' },
  { id: 'backups', label: 'Backups', icon: <Archive /> },
] as const;

interface Backup {
  readonly name: string;
  readonly made: string;
  readonly size: string;
}

const BACKUPS: readonly Backup[] = [
  { name: 'Before the dragon', made: 'Today, 19:02', size: '214 MB' },
  { name: 'Nightly', made: 'Yesterday, 04:00', size: '1,208 MB' },
  { name: 'A name that is much too long for the column in which it stands', made: '3 May', size: '88 MB' },
];

const COLUMNS: readonly Column<Backup>[] = [
  { id: 'name', header: 'Name', cell: (backup) => <span className="font-medium">{backup.name}</span> },
  { id: 'made', header: 'Created', cell: (backup) => backup.made, width: 'w-36' },
  { id: 'size', header: 'Size', cell: (backup) => backup.size, align: 'end', width: 'w-24' },
  {
    id: 'actions',
    width: 'w-14',
    align: 'end',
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

export function Lists() {
  const [level, setLevel] = useState<(typeof LEVELS)[number]['id']>('all');
  const [screen, setScreen] = useState<(typeof SCREENS)[number]['id']>('console');
  return (
    <Section title="Tabs and tables">
      <Tabs label="Level" tabs={LEVELS} value={level} onValueChange={setLevel}>
        <p className="text-muted">Tabs over their content: {level}</p>
      </Tabs>
      <Tabs label="Screen" tabs={SCREENS} value={screen} onValueChange={setScreen} orientation="vertical">
        <Table label="Backups" columns={COLUMNS} rows={BACKUPS} rowKey={(backup) => backup.name} />
      </Tabs>
    </Section>
  );
}
