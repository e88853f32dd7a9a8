; A program for the tests: passes its own path, its arguments and its pipes to the script with its name.
Unicode true
OutFile "${OUT}"
RequestExecutionLevel user
SilentInstall silent

Section
  ReadEnvStr $R0 STAND_IN_NODE
  ReadEnvStr $R1 STAND_IN_SCRIPTS
  System::Call 'kernel32::SetEnvironmentVariableW(t "STAND_IN", t "$EXEPATH")'
  System::Call 'kernel32::GetCommandLineW() p .r0'
  System::Call 'shlwapi::PathGetArgsW(p r0) p .r0'
  System::Call 'kernel32::lstrlenW(p r0) i .r1'
  IntOp $1 $1 * 2
  IntOp $1 $1 + 4096
  System::Alloc $1
  Pop $2
  StrCpy $3 '"$R0" "$R1\${SCRIPT}" '
  System::Call 'kernel32::lstrcpyW(p r2, t r3)'
  System::Call 'kernel32::lstrcatW(p r2, p r0)'
  ; The child gets the console and all further pipes of this program.
  System::Alloc 104
  Pop $4
  System::Call 'kernel32::GetStartupInfoW(p r4)'
  System::Alloc 24
  Pop $5
  System::Call 'kernel32::CreateProcessW(p 0, p r2, p 0, p 0, i 1, i 0, p 0, p 0, p r4, p r5) i .r6'
  StrCmp $6 0 0 +2
  System::Call 'kernel32::ExitProcess(i 9)'
  System::Call '*$5(p .r6)'
  System::Call 'kernel32::WaitForSingleObject(p r6, i -1)'
  System::Call 'kernel32::GetExitCodeProcess(p r6, *i .r7)'
  System::Call 'kernel32::ExitProcess(i r7)'
SectionEnd
