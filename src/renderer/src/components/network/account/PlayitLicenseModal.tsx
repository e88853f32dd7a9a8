/*
 * Displays a fixed licence text in a dialog whose visibility belongs to the caller. The title,
 * description and close button are translated, while the licence itself is written out in English.
 */
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';

interface Props {
  readonly open: boolean;
  /**
   * Serves both the footer button and the dialog's own close request. The caller has to set `open`
   * to false in it, since nothing here hides the dialog.
   */
  readonly onClose: () => void;
}

/** The licence text of the tunnel agent. */
export function PlayitLicenseModal({ open, onClose }: Props) {
  const { t } = useTranslation('common');
  // The body is marked `lang="en"`, so screen readers pronounce it as English whatever language
  // the interface uses. It bypasses `t` on purpose of its content: the conditions require the
  // notice to be reproduced with the software, so its wording should stay as it is and not move
  // into the translations.
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      width="medium"
      title={t('playitLicense.title')}
      description={t('playitLicense.description')}
      footer={<Button onClick={onClose}>{t('common.close')}</Button>}
    >
      <div lang="en" className="selectable flex flex-col gap-3">
        <p>Copyright 2022 Developed Methods LLC</p>
        <p>
          Redistribution and use in source and binary forms, with or without modification, are permitted
          provided that the following conditions are met:
        </p>
        <ol className="list-decimal pl-5">
          <li>
            Redistributions of source code must retain the above copyright notice, this list of conditions and
            the following disclaimer.
          </li>
          <li>
            Redistributions in binary form must reproduce the above copyright notice, this list of conditions
            and the following disclaimer in the documentation and/or other materials provided with the
            distribution.
          </li>
        </ol>
        <strong>
          THIS SOFTWARE IS PROVIDED BY THE COPYRIGHT HOLDERS AND CONTRIBUTORS “AS IS” AND ANY EXPRESS OR
          IMPLIED WARRANTIES, INCLUDING, BUT NOT LIMITED TO, THE IMPLIED WARRANTIES OF MERCHANTABILITY AND
          FITNESS FOR A PARTICULAR PURPOSE ARE DISCLAIMED. IN NO EVENT SHALL THE COPYRIGHT HOLDER OR
          CONTRIBUTORS BE LIABLE FOR ANY DIRECT, INDIRECT, INCIDENTAL, SPECIAL, EXEMPLARY, OR CONSEQUENTIAL
          DAMAGES (INCLUDING, BUT NOT LIMITED TO, PROCUREMENT OF SUBSTITUTE GOODS OR SERVICES; LOSS OF USE,
          DATA, OR PROFITS; OR BUSINESS INTERRUPTION) HOWEVER CAUSED AND ON ANY THEORY OF LIABILITY, WHETHER
          IN CONTRACT, STRICT LIABILITY, OR TORT (INCLUDING NEGLIGENCE OR OTHERWISE) ARISING IN ANY WAY OUT OF
          THE USE OF THIS SOFTWARE, EVEN IF ADVISED OF THE POSSIBILITY OF SUCH DAMAGE.
        </strong>
      </div>
    </Dialog>
  );
}
