/*
 * Lays out ProjectCard in its sizes, with placeholders beside the real cards and a Pager below.
 * Sample parts that several cards share are constants outside the component, while the switch and
 * the trash button are made inside it because the switch needs state. The picture is an SVG passed
 * through encodeURIComponent, since a raw # in its colours would begin a URL fragment and cut the
 * image off. One card gets an icon that is not a valid image, which shows how the card looks when
 * a picture fails.
 */
import { Download, Leaf, Trash2, TriangleAlert, Users } from 'lucide-react';
import { useState } from 'react';
import { Head } from '../../ui/Head';
import { IconButton } from '../../ui/IconButton';
import { Pager } from '../../ui/Pager';
import { ProjectCard, ProjectCardPlaceholder } from '../../ui/ProjectCard';
import { Switch } from '../../ui/Switch';
import { Section } from './Section';

/**
 * The icon stands alone without text, so it carries an aria-label, unlike the icons in STATS.
 */
const SOURCE = <Leaf className="text-online" aria-label="Modrinth" />;

/**
 * A fragment rather than a wrapping element, so the spans become direct children of wherever the
 * card puts them. The large card relies on this to add an author after them, pushed to the far end
 * with ml-auto.
 */
const STATS = (
  <>
    <span>
      <Users aria-hidden /> 31,904
    </span>
    <span>
      <Download aria-hidden /> 92,418,077
    </span>
  </>
);

/**
 * Long enough to show how a description is cut or wrapped at each card size. "Eggs to hatch." is
 * the short counterpart.
 */
const LONG =
  'Takes work off the server without changing how the game plays: quicker paths, lighter chunks, calmer mobs and much more.';

/** Four squares as a data URL. */
const PICTURE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 2"><path fill="#7fa" d="M0 0h1v2h1V1H0z"/><path fill="#468" d="M1 0h1v1H1zM0 1h1v1H0z"/></svg>',
)}`;

export function Projects() {
  // One state for both switches: turning off Waystones also turns off Shop Signs.
  const [isOn, setIsOn] = useState(true);
  // Pages count from 1, matching the pageCount of 12 given to the Pager.
  const [page, setPage] = useState(1);
  // A function and not a constant, because each switch needs its own label for assistive
  // technology while sharing the state.
  const control = (name: string) => <Switch soft label={name} checked={isOn} onCheckedChange={setIsOn} />;
  const trash = (
    <IconButton label="Remove" size="small">
      <Trash2 />
    </IconButton>
  );
  // Details may be strings or elements. The version warning is an element inside an array, so it
  // needs its own key.
  return (
    <Section title="Projects" note="Installed, found and chosen projects look alike.">
      <div className="grid grid-cols-2 gap-3">
        <ProjectCard
          name="Waystones of the Forgotten Kingdoms and their Neighbours"
          description="Travel between stones that you have found"
          details={['1.21.8', 'Fabric', 'CurseForge']}
          control={control('Waystones')}
          tools={trash}
        />
        <ProjectCard
          name="Shop Signs"
          description="Buy and sell with a sign and a chest"
          details={[
            <span key="versions" className="font-medium text-starting">
              <TriangleAlert className="mr-1 inline size-3.5 align-[-2px]" aria-hidden />
              1.20.4 1.20.2
            </span>,
            'Fabric',
          ]}
          control={control('Shop Signs')}
          tools={trash}
        />
        <ProjectCard
          name="Bigger Backpacks"
          description="Nine more slots"
          details={['1.21.8']}
          busy="Installing..."
        />
        <ProjectCardPlaceholder />
      </div>
      <div className="grid grid-cols-2 gap-2">
        <ProjectCard
          size="normal"
          name="Smooth Ticks"
          icon={PICTURE}
          source={SOURCE}
          stats={STATS}
          description={LONG}
          details={['1.21.8 1.21.7 1.21.6 +17', 'Fabric', 'Quilt']}
          mark="chosen"
          onOpen={() => {}}
        />
        <ProjectCard
          size="normal"
          name="Dragons at Dawn"
          icon={PICTURE}
          source={SOURCE}
          stats={STATS}
          description="Eggs to hatch."
          details={['1.21.8', 'Fabric']}
          mark="trouble"
          note="Others had trouble with it."
          dim
          onOpen={() => {}}
        />
        <ProjectCard
          size="normal"
          name="Bigger Backpacks"
          source={SOURCE}
          description={LONG}
          details={['1.21.8']}
          busy="Installing..."
          onOpen={() => {}}
        />
        <ProjectCardPlaceholder size="normal" />
        <ProjectCard
          size="large"
          name="Islands of the Deep Sky"
          icon="data:image/png,broken"
          source={SOURCE}
          stats={
            <>
              {STATS}
              <span className="ml-auto">
                <Head size="small" name="mirabel" className="size-4!" /> mirabel
              </span>
            </>
          }
          description={LONG}
          details={['1.21.8 1.21.4 1.21.1 +6', 'Fabric', 'Quilt']}
          onOpen={() => {}}
        />
        <ProjectCardPlaceholder size="large" />
      </div>
      <Pager page={page} pageCount={12} onPageChange={setPage} />
    </Section>
  );
}
