/*
 * Takes an image file through choosing, cropping and uploading as the user's picture. A chosen
 * file becomes an object URL, is test-loaded and then goes to the cropper, which reports the
 * visible square in pixels; saving cuts out that area and sends it as a data URL. Position and
 * zoom are shared state, so the slider and the gestures in the cropper move together. While
 * saving, the dialog refuses to close and no other picture can be chosen.
 */
import { ImageUp } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import Cropper from 'react-easy-crop';
import { toast } from 'sonner';
import type { CacheUser } from '#shared/types/backend-rows';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useBusy } from '../../../hooks/useBusy';
import { useOnOpen } from '../../../hooks/useOnOpen';
import { attempt } from '../../../lib/attempt';
import { host } from '../../../lib/host';
import { type Area, loadPicture, toIcon } from '../../../lib/icon-pictures';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Slider } from '../../ui/Slider';
import { UserAvatar } from '../shared/UserAvatar';

interface Props {
  readonly user: CacheUser;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/**
 * Limits the cropper and the slider alike. The slider runs from 1 to 5, and a zoom of 2.3 is shown
 * as "230 %".
 */
const MAX_ZOOM = 5;

/** Lets the user pick a picture and crop it. */
export function ProfilePictureDialog({ user, open, onOpenChange }: Props) {
  const { t } = useTranslation('common');
  // The file input is hidden; the visible button in the footer clicks it through this ref.
  const input = useRef<HTMLInputElement>(null);
  const [picked, setPicked] = useState<string>();
  const [position, setPosition] = useState({ x: 0, y: 0 });
  const [zoom, setZoom] = useState(1);
  // Undefined until the cropper first reports an area, which happens after a picture is shown.
  const [area, setArea] = useState<Area>();
  const { isBusy: isSaving, during } = useBusy();
  // Without a picture, the user's current avatar is shown instead of the cropper. Position and
  // zoom start afresh, so that one picture does not inherit the crop of another.
  const begin = (picture?: string) => {
    setPicked(picture);
    setPosition({ x: 0, y: 0 });
    setZoom(1);
  };
  useOnOpen(open, begin);
  // The cleanup holds the `picked` of its own render. It therefore frees the previous object URL
  // when another picture replaces it, when the state is cleared or when the component unmounts.
  useEffect(() => () => URL.revokeObjectURL(picked ?? ''), [picked]);

  const pick = async (file: File) => {
    const picture = URL.createObjectURL(file);
    try {
      // The `accept` filter does not guarantee a readable image, so the file is loaded once before
      // it replaces the current picture.
      await loadPicture(picture);
    } catch {
      // This URL never gets into `picked`, so the effect above would not free it.
      URL.revokeObjectURL(picture);
      toast.error(t('account.profile.invalidFileType'), {
        description: t('account.profile.invalidFileTypeDesc'),
      });
      return;
    }
    begin(picture);
  };
  const save = async () => {
    // The save button checks `picked` alone, so a click before the cropper has reported an area
    // ends here.
    if (!picked || !area) return;
    const isSaved = await during(() =>
      attempt(t('account.profile.pictureFailed'), async () =>
        host().ipc.invoke(IPC_CHANNELS.CLOUD_UPDATE_PROFILE_ICON, {
          profileIconDataUrl: toIcon(await loadPicture(picked), area),
        }),
      ),
    );
    // After a failure the dialog stays open with the crop unchanged.
    if (!isSaved) return;
    onOpenChange(false);
    toast.success(t('account.profile.pictureUpdated'));
  };

  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !isSaving && onOpenChange(next)}
      width="small"
      title={t('account.profile.title')}
      footerNote={
        <Button
          variant={picked ? 'quiet' : 'soft'}
          disabled={isSaving}
          onClick={() => input.current?.click()}
        >
          <ImageUp aria-hidden />
          {t('account.profile.choosePicture')}
        </Button>
      }
      footer={
        <>
          <Button variant="quiet" disabled={isSaving} onClick={() => onOpenChange(false)}>
            {t('common.cancel')}
          </Button>
          <span title={picked ? undefined : t('account.profile.reasonPickImage')}>
            <Button variant="main" loading={isSaving} disabled={!picked} onClick={() => void save()}>
              {t('common.save')}
            </Button>
          </span>
        </>
      }
    >
      <input
        ref={input}
        type="file"
        accept="image/*"
        hidden
        onChange={({ target }) => {
          // Taken out first, because clearing the value also empties `target.files`.
          const [file] = target.files ?? [];
          target.value = ''; // lets the user pick the same file again
          if (file) void pick(file);
        }}
      />
      <div className="relative grid h-64 place-items-center overflow-hidden rounded-lg bg-background">
        {picked ? (
          <Cropper
            image={picked}
            mediaProps={{ alt: '' }}
            crop={position}
            zoom={zoom}
            maxZoom={MAX_ZOOM}
            aspect={1}
            cropShape="round"
            showGrid={false}
            onCropChange={setPosition}
            onZoomChange={setZoom}
            onCropComplete={(_, pixels) => setArea(pixels)}
          />
        ) : (
          <UserAvatar userId={user.id} size="large" className="size-32!" />
        )}
      </div>
      <Slider
        label={t('cropper.crop')}
        min={1}
        max={MAX_ZOOM}
        step={0.1}
        value={zoom}
        valueText={`${Math.round(zoom * 100)} %`}
        onValueChange={setZoom}
        disabled={!picked}
        className="mt-3"
      />
    </Dialog>
  );
}
