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

; Calls a function of Windows. The library lies beside this program: with the usual syntax it would be unpacked into the
; temporary folder first, which fails on a full disk.
!macro call what
  Push `${what}`
  CallInstDLL "$EXEDIR\launcher.dll" Call
!macroend
!define call "!insertmacro call"

Section
  ; Open files of the application would keep an update from being installed. The installer opens the application instead.
  ; It holds this file open, so the file can only be deleted when no installer runs.
  IfFileExists "$EXEDIR.lock" 0 start
  ClearErrors
  Delete "$EXEDIR.lock"
  IfErrors 0 start
  FileOpen $0 "$EXEDIR.wanted" w
  FileClose $0
  Goto end

start:
  ; Only the program that the user has opened may allow the window to come to the front.
  ${call} 'user32::AllowSetForegroundWindow(i -1)'
  ; With the W at their end, because some names without it mean the ANSI functions.
  ${call} 'kernel32::SetEnvironmentVariableW(t "UV_THREADPOOL_SIZE", t "16")'
  ; A sign-in link is longer than the strings of this script can be, so the arguments are copied in memory.
  ${call} 'kernel32::GetCommandLineW() p .r0'
  ${call} 'shlwapi::PathGetArgsW(p r0) p .r0'
  ${call} 'kernel32::lstrlenW(p r0) i .r1'
  IntOp $1 $1 * 2
  IntOp $1 $1 + 4096
  ${call} 'kernel32::GlobalAlloc(i 0, p r1) p .r2'
  StrCpy $3 '"$EXEDIR\node\node.exe" "$EXEDIR\dist\main.js" '
  ${call} 'kernel32::lstrcpyW(p r2, t r3)'
  ${call} 'kernel32::lstrcatW(p r2, p r0)'
  ; Node is a console program. It gets a hidden console, which the programs that it starts share.
  ${call} '*(i 68, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0) p .r4'
  ${call} '*(p 0, p 0, i 0, i 0) p .r5'
  ${call} 'kernel32::CreateProcessW(p 0, p r2, p 0, p 0, i 0, i ${CREATE_NO_WINDOW}, p 0, t "$EXEDIR", p r4, p r5) i .r6'
  StrCmp $6 0 0 end
  MessageBox MB_ICONSTOP "${NAME} is damaged. Install it again: your servers and settings stay."
end:
SectionEnd
