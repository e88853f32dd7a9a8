; The program that shortcuts, links and login items start: opens the application without a console.
Unicode true
Name "${NAME}"
OutFile "${OUT}"
Icon "${ICON}"
RequestExecutionLevel user
SilentInstall silent
!include "FileFunc.nsh"

Section
  ${GetParameters} $0
  System::Call 'kernel32::SetEnvironmentVariable(t "UV_THREADPOOL_SIZE", t "16")'
  SetOutPath "$EXEDIR"
  Exec '"$EXEDIR\node\node.exe" "$EXEDIR\dist\main.js" $0'
SectionEnd
