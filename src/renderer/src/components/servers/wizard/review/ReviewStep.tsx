/*
 * Draws the final wizard screen from the stored configuration and starts the creation. The summary
 * table turns the configuration into texts, while the region picker writes its choice back to the
 * same store. The launch hook is not given the configuration from here; it reads the store itself
 * when the button is clicked.
 */
import { wantsTunnel } from '#shared/rules/wizard-config';
import { cx } from '../../../../lib/cx';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { Button } from '../../../ui/Button';
import { Card } from '../../../ui/Card';
import { StepHeading } from '../StepHeading';
import { AnalyticsToggle } from './AnalyticsToggle';
import { SUMMARY } from './summary';
import { TunnelRegion } from './TunnelRegion';
import { useLaunch } from './useLaunch';

/** The last step: a summary of the choices on the left, the remaining settings on the right. */
export function ReviewStep() {
  const { t } = useTranslation('setup');
  const config = useServerConfigStore((state) => state.config);
  // `question` is the dialog that a launch may have to wait for, so it must stay rendered at the
  // end of the screen. Without it, the user could not answer.
  const { launch, isLaunching, question } = useLaunch();
  return (
    <>
      <StepHeading title={t('setup.review.title')} subtitle={t('setup.review.subtitle')} />
      <div className="grid items-start gap-6 md:grid-cols-[1fr_340px]">
        <Card className="min-w-0">
          <dl className="grid gap-x-4 gap-y-5 p-4 lg:grid-cols-2">
            {SUMMARY.map(({ icon: Icon, label, value, isPath }) => {
              // Each line gets the whole configuration and decides for itself. An empty or
              // undefined result renders nothing, so the grid closes up without a gap. For a
              // Bedrock server, the memory, version and Java lines drop out this way.
              const text = value(config, t);
              // The text is repeated as the title because `truncate` cuts off long values such as
              // paths.
              return (
                text && (
                  <div key={label} className="relative min-w-0 pl-7">
                    <dt className="text-xs text-muted">
                      <Icon aria-hidden className="absolute top-1/2 left-0 size-4 -translate-y-1/2" />
                      {t(label)}
                    </dt>
                    <dd
                      title={text}
                      className={cx('selectable truncate', isPath ? 'font-mono text-xs/5' : 'font-medium')}
                    >
                      {text}
                    </dd>
                  </div>
                )
              );
            })}
          </dl>
          <div className="border-t">
            <AnalyticsToggle />
          </div>
        </Card>
        <div className="sticky top-6 flex flex-col gap-3">
          {wantsTunnel(config) && <TunnelRegion />}
          <Button variant="main" size="large" className="w-full" loading={isLaunching} onClick={launch}>
            {t('setup.review.launchServer')}
          </Button>
          <p className="px-4 text-center text-xs text-muted">{t('setup.review.eulaAck')}</p>
        </div>
      </div>
      {question}
    </>
  );
}
