/*
 * Shows a picture in a dialog where the user moves and zooms it under a square frame, then hands
 * the selected part to the parent as an icon. The cropper reports the selected area in pixels, and
 * confirming cuts that area out of the picture. The parent controls whether the dialog is open
 * through `imageUrl`, so it has to clear that value after a crop as well as on closing.
 */
import { useState } from 'react';
import Cropper from 'react-easy-crop';
import { toast } from 'sonner';
import { useOnOpen } from '../../../hooks/useOnOpen';
import { type Area, loadPicture, toIcon } from '../../../lib/icon-pictures';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Slider } from '../../ui/Slider';

interface Props {
  /** Undefined while the dialog is closed. */
  readonly imageUrl: string | undefined;
  readonly onClose: () => void;
  /** Receives the icon as a data URI. */
  readonly onCrop: (icon: string) => void;
}

/**
 * Shared by the cropper and the slider, so that both stop at the same zoom, shown as 500 %.
 */
const MAX_ZOOM = 5;

/** Crops a picture to a square icon. */
export function ImageCropper({ imageUrl, onClose, onCrop }: Props) {
  const { t } = useTranslation('common');
  const [position, setPosition] = useState({ x: 0, y: 0 });
  const [zoom, setZoom] = useState(1);
  // Measured in pixels of the original picture, not of the screen. The crop button stays disabled
  // until the cropper has reported it.
  const [area, setArea] = useState<Area>();
  // The component can stay mounted between pictures, so the state of the last one is reset. An old
  // area could lie outside the new picture.
  useOnOpen(imageUrl !== undefined, () => {
    setPosition({ x: 0, y: 0 });
    setZoom(1);
    setArea(undefined);
  });

  const crop = async () => {
    if (!imageUrl || !area) return;
    // The cropper supplies only coordinates, so the picture is loaded again here to cut it. If
    // that fails, neither the callback nor the toast runs.
    onCrop(toIcon(await loadPicture(imageUrl), area));
    toast(t('cropper.toastTitle'), { description: t('cropper.toastDesc') });
  };

  return (
    <Dialog
      open={imageUrl !== undefined}
      onOpenChange={(open) => !open && onClose()}
      title={t('cropper.title')}
      description={
        <>
          {t('cropper.instructionLine1')}
          <br />
          {t('cropper.instructionLine2')}
        </>
      }
      footer={
        <>
          <Button variant="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button variant="main" disabled={!area} onClick={() => void crop()}>
            {t('cropper.crop')}
          </Button>
        </>
      }
    >
      <div className="relative h-72 overflow-hidden rounded-lg bg-background">
        <Cropper
          image={imageUrl}
          mediaProps={{ alt: t('cropper.alt') }}
          crop={position}
          zoom={zoom}
          maxZoom={MAX_ZOOM}
          aspect={1}
          onCropChange={setPosition}
          onZoomChange={setZoom}
          onCropComplete={(_, pixels) => setArea(pixels)}
        />
      </div>
      <Slider
        label={t('cropper.crop')}
        min={1}
        max={MAX_ZOOM}
        step={0.1}
        value={zoom}
        valueText={`${Math.round(zoom * 100)} %`}
        onValueChange={setZoom}
        className="mt-3"
      />
    </Dialog>
  );
}
