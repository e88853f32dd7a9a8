/*
 * Edits the automatic backups of one server and shows when the next one is planned. The server
 * record is the source of the values, and each control sends its change through `changeSchedule`.
 * The two number fields hold their value locally and store it through a debounced callback. A
 * custom interval consists of an amount and a unit, which are stored together with the frequency.
 * The box with the countdown reads the same record and the live status, and runs its own clock.
 */
import { Clock, Pause } from 'lucide-react';
import { useEffect, useState } from 'react';
import { DEFAULT_BACKUPS_TO_KEEP } from '#shared/rules/backup-schedule';
import type { BackupFrequency, ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../../../hooks/server-hooks';
import { useDebouncedValue } from '../../../../hooks/useDebouncedValue';
import { useTranslation } from '../../../../locales/useTranslation';
import { Card } from '../../../ui/Card';
import { Field } from '../../../ui/Field';
import { NumberField } from '../../../ui/NumberField';
import { Select } from '../../../ui/Select';
import { Spinner } from '../../../ui/Spinner';
import { Switch } from '../../../ui/Switch';
import { type TimeUnit, useTimeUnits } from '../time-units';
import { changeSchedule } from './backup-work';
import { nextBackupState } from './next-backup';

/**
 * Translation keys by frequency. `satisfies` makes the compiler demand an entry for each
 * `BackupFrequency`, while `as const` keeps the keys as literal types.
 */
const FREQUENCIES = {
  perminute: 'backups.freqEveryMinute',
  hourly: 'backups.freqHourly',
  every6hours: 'backups.freqEvery6Hours',
  daily: 'backups.freqDaily',
  weekly: 'backups.freqWeekly',
  custom: 'backups.freqCustom',
} as const satisfies Record<BackupFrequency, string>;

/**
 * The choices in the menu, in this order. 'perminute' is not among them but keeps its label above,
 * because a record may still hold it.
 */
const OFFERED: readonly BackupFrequency[] = ['hourly', 'every6hours', 'daily', 'weekly', 'custom'];

/** The custom interval until the user changes it. */
const USUAL_HOURS = 2;

/** The schedule of automatic backups, as stored in the server's record. */
export function AutoBackupCard({ server }: { readonly server: ServerRecord }) {
  const { t } = useTranslation('dashboard');
  const { intervalText, unitOptions } = useTimeUnits();
  // A record without these fields shows backups as off and the frequency as daily. The defaults
  // serve the display and are not written to the record here.
  const { id, autoBackupEnabled: isOn = false, backupFrequency: frequency = 'daily' } = server;
  const unit = server.customBackupIntervalUnit ?? 'hours';
  const [kept, setKept] = useDebouncedValue(server.maxBackupsToKeep ?? DEFAULT_BACKUPS_TO_KEEP, (number) =>
    changeSchedule(id, { maxBackupsToKeep: number }),
  );
  // Sends the frequency, amount and unit in one change. If a record has no interval yet, choosing
  // 'custom' therefore also stores the 2 hours that the fields show, instead of leaving the
  // interval unset.
  const storeInterval = (value: number, inUnit: TimeUnit) =>
    changeSchedule(id, {
      backupFrequency: 'custom',
      customBackupIntervalValue: value,
      customBackupIntervalUnit: inUnit,
    });
  // `USUAL_HOURS` fits the default unit: a record with neither amount nor unit shows 2 hours. A
  // record with only a unit shows 2 of that unit.
  const [amount, setAmount] = useDebouncedValue(server.customBackupIntervalValue ?? USUAL_HOURS, (value) =>
    storeInterval(value, unit),
  );

  // The interval is added only while 'custom' is the stored frequency, and otherwise the option
  // has its plain name. `amount` is the local value, so the label follows the number field before
  // the change is stored.
  const labelOf = (one: BackupFrequency) =>
    one === 'custom' && frequency === 'custom'
      ? t('backups.freqCustomWithVal', { interval: intervalText(amount, unit) })
      : t(FREQUENCIES[one]);
  // A stored frequency that is no longer offered stays until the user chooses another.
  const offered = OFFERED.includes(frequency) ? OFFERED : [frequency, ...OFFERED];

  // Choosing 'custom' has to go through `storeInterval`, because that frequency needs an interval,
  // while the other choices send the frequency alone. With automatic backups off, the fieldset
  // dims the settings and each control is disabled as well.
  return (
    <Card className="flex min-w-0 flex-col gap-3 p-4">
      <div className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <h3 className="truncate font-semibold">{t('backups.autoSettings')}</h3>
          <p className="truncate text-xs text-muted">{t('backups.autoSettingsDesc')}</p>
        </div>
        <Switch
          label={t('backups.enableAuto')}
          stateText={t('backups.enableAuto')}
          checked={isOn}
          onCheckedChange={(next) => void changeSchedule(id, { autoBackupEnabled: next })}
        />
      </div>
      <fieldset disabled={!isOn} className="grid grid-cols-2 items-end gap-3 disabled:opacity-45">
        <Field label={t('backups.frequency')}>
          <Select
            disabled={!isOn}
            value={frequency}
            onValueChange={(next) =>
              void (next === 'custom'
                ? storeInterval(amount, unit)
                : changeSchedule(id, { backupFrequency: next }))
            }
            options={offered.map((value) => ({ value, label: labelOf(value) }))}
          />
        </Field>
        <div title={t('backups.maxBackupsTooltip')}>
          <Field label={t('backups.maxBackups')}>
            <NumberField disabled={!isOn} min={1} max={50} value={kept} onValueChange={setKept} />
          </Field>
        </div>
        {frequency === 'custom' && (
          <>
            <div title={t('backups.customIntervalTooltip')}>
              <Field label={t('backups.customInterval')}>
                <NumberField disabled={!isOn} min={1} value={amount} onValueChange={setAmount} />
              </Field>
            </div>
            <Field label={t('backups.intervalUnit')}>
              <Select
                disabled={!isOn}
                value={unit}
                onValueChange={(next) => void storeInterval(amount, next)}
                options={unitOptions}
              />
            </Field>
          </>
        )}
      </fieldset>
      <NextBackupBox server={server} />
      <p className="text-xs text-muted">{t('backups.autoBackupsExplanation')}</p>
    </Card>
  );
}

/** A separate component, so that only the countdown renders each second. */
function NextBackupBox({ server }: { readonly server: ServerRecord }) {
  const { t, language } = useTranslation('dashboard');
  // An unknown status counts as not online, so an enabled schedule then shows as paused and not as
  // starting.
  const isOnline = useLiveStatus(server.id, ({ status }) => status === 'online') ?? false;
  // A time left in the record is ignored while automatic backups are off. The undefined value also
  // keeps the clock below from running.
  const planned = server.autoBackupEnabled ? server.nextAutoBackup : undefined;
  // Passed as a function, so React calls it for the first render only.
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!planned) return;
    // The clock stands still without a plan, so `now` can be long out of date when one arrives.
    // Without this line the countdown would be wrong until the first tick, a second later.
    setNow(Date.now());
    const clock = window.setInterval(() => setNow(Date.now()), 1000);
    // Ends the old clock when the plan changes or the box goes away, so two never run at once.
    return () => window.clearInterval(clock);
  }, [planned]);

  // The wait is passed on only while the server is online. Offline, the paused notice explains why
  // no backup runs.
  const next = nextBackupState(planned, now, isOnline ? server.autoBackupWaitsUntil : undefined);
  // A due backup reads differently by status: online it is shown as starting, with a spinner, and
  // offline as overdue.
  const isStarting = next.kind === 'due' && isOnline;
  // Does not depend on a plan, so an enabled schedule of an offline server shows the pause icon
  // even with nothing planned. It cannot hold together with `isStarting`, since the two need
  // opposite values of `isOnline`.
  const isPaused = Boolean(server.autoBackupEnabled) && !isOnline;
  return (
    <div className="flex min-h-13 items-center gap-3 rounded-lg bg-surface px-3 py-2">
      {isStarting ? (
        <Spinner className="text-accent" />
      ) : isPaused ? (
        <Pause aria-hidden className="size-4 shrink-0 text-starting" />
      ) : (
        <Clock aria-hidden className="size-4 shrink-0 text-accent" />
      )}
      <div className="min-w-0 text-xs text-muted">
        <p className="text-sm/5 text-text">
          {t('backups.nextBackupLabel')}{' '}
          <strong className="font-semibold tabular-nums">
            {next.kind === 'planned' && next.countdown}
            {next.kind === 'due' && t(isOnline ? 'backups.backingUpStatus' : 'backups.backupDue')}
            {next.kind === 'none' && t('backups.notScheduled')}
          </strong>
        </p>
        {next.kind === 'planned' && (
          <p>{t('backups.scheduledFor', { time: new Date(next.at).toLocaleString(language) })}</p>
        )}
        {next.kind === 'planned' && next.isWaiting && (
          <p className="text-starting">{t('backups.waitsAfterCrash')}</p>
        )}
        {isStarting && <p>{t('backups.startingIndicator')}</p>}
        {isPaused && <p className="text-starting">{t('backups.pausedOffline')}</p>}
        {isPaused && next.kind === 'due' && <p className="text-starting">{t('backups.overdueNotice')}</p>}
      </div>
    </div>
  );
}
