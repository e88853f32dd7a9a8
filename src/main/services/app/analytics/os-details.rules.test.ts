/*
 * Checks how a platform name, a kernel release and the text of os-release become the name,
 * distribution, version and id that are reported. Each row holds the three inputs first, then the
 * four expected values.
 */
import { expect, it } from 'vitest';
import { describeOs } from './os-details';

const UBUNTU = `NAME="Ubuntu"
VERSION="24.04.1 LTS (Noble Numbat)"
PRETTY_NAME="Ubuntu 24.04.1 LTS"
VERSION_ID="24.04"
ID=ubuntu
ID_LIKE=debian
`;
/**
 * Single quotes must be stripped as well, and without a VERSION_ID the kernel release serves as
 * the version.
 */
const ARCH = `PRETTY_NAME='Arch Linux'\nNAME='Arch Linux'\nID=arch\n`;

// Build 22000 is the first that counts as Windows 11. Darwin 26 is missing from the table of
// names, so its number is computed as 26 + 1 = 27 and no release name appears.
it.each([
  ['linux', '6.8.0', UBUNTU, 'Ubuntu', 'Ubuntu 24.04.1 LTS', '24.04', 'ubuntu'],
  ['linux', '6.9.1', ARCH, 'Arch Linux', 'Arch Linux', '6.9.1', 'arch'],
  ['linux', '6.9.1', '', 'Linux', 'Linux 6.9.1', '6.9.1', undefined],
  ['win32', '10.0.22631', '', 'Windows 11', 'Windows 11 (Build 22631)', '11.22631', 'windows'],
  ['win32', '10.0.22000', '', 'Windows 11', 'Windows 11 (Build 22000)', '11.22000', 'windows'],
  ['win32', '10.0.19045', '', 'Windows 10', 'Windows 10 (Build 19045)', '10.19045', 'windows'],
  ['win32', '6.3.9600', '', 'Windows 8.1', 'Windows 8.1', '8.1', 'windows'],
  ['win32', '5.1.2600', '', 'Windows', 'Windows 5.1.2600', '5.1.2600', 'windows'],
  ['darwin', '24.1.0', '', 'macOS 15', 'macOS 15 (Sequoia) (15.1)', '15.1', 'macos'],
  ['darwin', '25.1.0', '', 'macOS 26', 'macOS 26 (Tahoe) (26.1)', '26.1', 'macos'],
  ['darwin', '26.2.0', '', 'macOS 27', 'macOS 27.2', '27.2', 'macos'],
  ['darwin', '19.6.0', '', 'macOS Catalina', 'macOS 10.15 (Catalina)', '10.15.6', 'macos'],
  ['darwin', '17.7.0', '', 'macOS High Sierra', 'macOS 10.13 (High Sierra)', '10.13.7', 'macos'],
  ['darwin', '15.6.0', '', 'macOS', 'macOS 15.6.0', '15.6.0', 'macos'],
  ['freebsd', '14.1', '', 'FreeBSD', 'FreeBSD 14.1', '14.1', undefined],
])('%s %s', (platform, kernel, osRelease, name, distro, version, distroId) => {
  // toEqual treats a missing key like an undefined one, so the FreeBSD row passes although its
  // result has no distroId at all.
  expect(describeOs(platform, kernel, 'FreeBSD', osRelease)).toEqual({ name, distro, version, distroId });
});
