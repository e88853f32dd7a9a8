/*
 * Checks that thrown errors, returned results and coded failures all become the expected Spanish
 * sentence, or keep their own message where no translation applies.
 */
import { beforeAll, expect, it } from 'vitest';
import { changeLanguage, textsReady } from '../locales/i18n';
import { failureText } from './failure-text';

// The expected texts are Spanish, so the texts must be loaded and the language changed before the
// first row runs.
beforeAll(async () => {
  await textsReady;
  await changeLanguage('es');
});

/**
 * Expected alone for a bare connection error, and after the upload prefix when the error is the
 * detail of a coded failure.
 */
const UNREACHABLE =
  'No se puede conectar con el servicio. Comprueba tu conexión a internet o inténtalo más tarde.';
/**
 * The detail is translated too before it follows "La subida falló: ". A detail that is itself an
 * upload failure therefore shows this prefix twice, as in the last row.
 */
const notShared = (detail: string) => ({ failure: { code: 'logNotShared', values: { detail } } });

it.each([
  [notShared('connect ECONNREFUSED 127.0.0.1:42149'), `La subida falló: ${UNREACHABLE}`],
  [new Error('getaddrinfo ENOTFOUND updates.example.org'), UNREACHABLE],
  [{ success: false, error: 'ECONNREFUSED' }, UNREACHABLE],
  // These are no problem of the internet connection: a network drive, and the message of an outside service.
  [
    new Error("ETIMEDOUT: connection timed out, open '/nas/a'"),
    "ETIMEDOUT: connection timed out, open '/nas/a'",
  ],
  [
    new Error("/cove/world/r.0.0.mca: EACCES: permission denied, open '/cove/world/r.0.0.mca'"),
    'No tienes permiso para abrir o cambiar /cove/world/r.0.0.mca. Comprueba su propietario y sus permisos y vuelve a intentarlo.',
  ],
  [notShared('The report is closed'), 'La subida falló: The report is closed'],
  // The host tells why in its own answers, with their values.
  [
    notShared('Server 7 not found'),
    'La subida falló: Este servidor ya no está en tu lista. Si todavía lo ves en ella, reinicia la aplicación.',
  ],
  [
    notShared(
      'Upload failed: cloud.example.org does not answer. Check your internet connection, or try again later.',
    ),
    'La subida falló: La subida falló: cloud.example.org no responde. Comprueba tu conexión a internet o inténtalo más tarde.',
  ],
])('translates %o for the user', (problem, text) => {
  expect(failureText(problem)).toBe(text);
});
