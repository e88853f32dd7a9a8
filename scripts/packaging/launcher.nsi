; The program that shortcuts, links and login items start: opens the application without a console.
Unicode true
Name "${NAME}"
OutFile "${OUT}"
Icon "${ICON}"
RequestExecutionLevel user
SilentInstall silent
VIProductVersion "${NUMBERS}"
VIAddVersionKey "ProductName" "${NAME}"
VIAddVersionKey "FileDescription" "${NAME}"
VIAddVersionKey "FileVersion" "${VERSION}"
VIAddVersionKey "LegalCopyright" "${NAME}"

!define CREATE_NO_WINDOW 0x08000000

Section
  ; With the W at their end, because some names without it mean the ANSI functions.
  System::Call 'kernel32::SetEnvironmentVariableW(t "UV_THREADPOOL_SIZE", t "16")'
  ; A sign-in link is longer than the strings of this script can be, so the arguments are copied in memory.
  System::Call 'kernel32::GetCommandLineW() p .r0'
  System::Call 'shlwapi::PathGetArgsW(p r0) p .r0'
  System::Call 'kernel32::lstrlenW(p r0) i .r1'
  IntOp $1 $1 * 2
  IntOp $1 $1 + 4096
  System::Alloc $1
  Pop $2
  StrCpy $3 '"$EXEDIR\node\node.exe" "$EXEDIR\dist\main.js" '
  System::Call 'kernel32::lstrcpyW(p r2, t r3)'
  System::Call 'kernel32::lstrcatW(p r2, p r0)'
  ; Node is a console program. It gets a hidden console, which the programs that it starts share.
  System::Call '*(i 68, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0) p .r4'
  System::Call '*(p 0, p 0, i 0, i 0) p .r5'
  System::Call 'kernel32::CreateProcessW(p 0, p r2, p 0, p 0, i 0, i ${CREATE_NO_WINDOW}, p 0, t "$EXEDIR", p r4, p r5) i .r6'
  StrCmp $6 0 0 +2
  MessageBox MB_ICONSTOP "${NAME} is damaged. Install it again: your servers and settings stay."
SectionEnd
