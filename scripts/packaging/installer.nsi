; Installs for the current user, without administrator rights. /UPDATE installs without questions and restarts the
; application with the arguments that follow; with /CLOSED the application is not started.
; The new files are complete before they replace the old ones, which are restored if something fails.
Unicode true
Name "${NAME}"
OutFile "${OUT}"
InstallDir "$LOCALAPPDATA\Programs\${NAME}"
RequestExecutionLevel user
; Not solid, because a solid archive is unpacked into the temporary folder first and so needs twice the disk space.
SetCompressor lzma
BrandingText "${NAME} ${VERSION}"
!addplugindir "${PLUGINS}"
!include "MUI2.nsh"
!include "FileFunc.nsh"
!define MUI_ICON "${ICON}"
!define MUI_UNICON "${ICON}"
!define REGISTRY "Software\Microsoft\Windows\CurrentVersion\Uninstall\${NAME}"
!define RUN_ONCE "Software\Microsoft\Windows\CurrentVersion\RunOnce"
!ifdef SIGNER
  !uninstfinalize '"${SIGNER}" "%1"' = 0
!endif
VIProductVersion "${NUMBERS}"
VIAddVersionKey "ProductName" "${NAME}"
VIAddVersionKey "FileDescription" "${NAME}"
VIAddVersionKey "FileVersion" "${VERSION}"
VIAddVersionKey "LegalCopyright" "${NAME}"

Var isUpdate
Var lock
Var starts
Var arguments
Var hasEnded

!insertmacro MUI_PAGE_INSTFILES
!define MUI_PAGE_CUSTOMFUNCTION_PRE skipWhenUpdating
!define MUI_FINISHPAGE_RUN "$INSTDIR\${NAME}.exe"
!insertmacro MUI_PAGE_FINISH
!insertmacro MUI_UNPAGE_CONFIRM
!insertmacro MUI_UNPAGE_INSTFILES
!insertmacro MUI_LANGUAGE "English"
!insertmacro MUI_LANGUAGE "Spanish"

LangString notInstalled ${LANG_ENGLISH} "${NAME} was not installed. Close it if it is running, check that the disk has space, and try again."
LangString notInstalled ${LANG_SPANISH} "${NAME} no se ha instalado. Ciérralo si está abierto, comprueba que hay espacio en el disco e inténtalo de nuevo."
LangString isRunning ${LANG_ENGLISH} "${NAME} is running. Close it and try again."
LangString isRunning ${LANG_SPANISH} "${NAME} está abierto. Ciérralo e inténtalo de nuevo."

Function .onInit
  StrCpy $isUpdate 0
  ${GetParameters} $0
  ClearErrors
  ${GetOptions} $0 "/UPDATE" $1
  IfErrors +2
  StrCpy $isUpdate 1
  StrCpy $starts $isUpdate
  ClearErrors
  ${GetOptions} $0 "/CLOSED" $1
  IfErrors +2
  StrCpy $starts 0
  StrCpy $1 $0 7
  StrCmp $1 "/UPDATE" 0 +2
  StrCpy $arguments $0 "" 7
  ; Taken at once, so that the launcher opens nothing that would keep the old files in use.
  CreateDirectory "$INSTDIR.new"
  ClearErrors
  FileOpen $lock "$INSTDIR.lock" w
  IfErrors 0 +3
  IfFileExists "$INSTDIR.lock" 0 +2
  Abort ; another installer is running
FunctionEnd

; Renames the folder $R1 to $R2. Windows refuses that while a file in the folder is open: the application may still be
; saving its worlds, and a virus scanner reads new files.
Function renameFolder
  StrCpy $R0 0
again:
  ClearErrors
  Rename "$R1" "$R2"
  IfErrors 0 done
  IntOp $R0 $R0 + 1
  Sleep 500
  ; Without an update, the application may be running where the user does not see it. The user may open it to close it.
  StrCmp "$isUpdate $R1" "0 $INSTDIR" 0 wait
  IntCmp $R0 10 0 again
  FileClose $lock
  StrCpy $lock ""
  Delete "$INSTDIR.lock"
  MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "$(isRunning)" /SD IDCANCEL IDCANCEL failed
  FileOpen $lock "$INSTDIR.lock" w
  StrCpy $R0 0
  Goto again
wait:
  IntCmp $R0 120 0 again
failed:
  SetErrors
done:
FunctionEnd

; Ends the time in which the launcher leaves the start of the application to this installer.
Function unlock
  StrCpy $hasEnded 1
  FileClose $lock
  Delete "$INSTDIR.lock"
  IfFileExists "$INSTDIR.wanted" 0 done
  Delete "$INSTDIR.wanted"
  StrCmp $starts 1 done
  StrCpy $starts 1
  StrCpy $arguments ""
done:
FunctionEnd

; Removes the new files after a failure, and opens the old application again if it was closed for the update.
Function undo
  StrCmp $hasEnded 1 done
  SetOutPath "$TEMP"
  DeleteRegValue HKCU "${RUN_ONCE}" "${NAME}"
  RMDir /r "$INSTDIR.new"
  Call unlock
  StrCmp $starts 1 0 done
  Exec '"$INSTDIR\${NAME}.exe" $arguments'
done:
FunctionEnd

; A file that cannot be written, as on a full disk, ends the section at once.
Function .onInstFailed
  Call undo
FunctionEnd

Function skipWhenUpdating
  StrCmp $isUpdate 1 0 +2
  Abort
FunctionEnd

Section
  RMDir /r "$INSTDIR.new"
  SetOutPath "$INSTDIR.new"
  ClearErrors
  File /r "${APPLICATION}\*"
  WriteUninstaller "$INSTDIR.new\uninstall.exe"
  SetOutPath "$TEMP" ; a folder that a program works in cannot be renamed
  IfErrors failed

  IfFileExists "$INSTDIR\*.*" 0 place
  RMDir /r "$INSTDIR.old"
  ; If the computer loses power between the two renames, the application is missing. The next sign-in installs it again.
  WriteRegStr HKCU "${RUN_ONCE}" "${NAME}" '"$EXEPATH" /UPDATE /CLOSED'
  StrCpy $R1 "$INSTDIR"
  StrCpy $R2 "$INSTDIR.old"
  Call renameFolder
  IfErrors failed

place:
  StrCpy $R1 "$INSTDIR.new"
  StrCpy $R2 "$INSTDIR"
  Call renameFolder
  IfErrors 0 placed
  IfFileExists "$INSTDIR.old\*.*" 0 failed
  StrCpy $R1 "$INSTDIR.old"
  Call renameFolder
failed:
  Call undo
  Abort "$(notInstalled)"

placed:
  DeleteRegValue HKCU "${RUN_ONCE}" "${NAME}"
  RMDir /r "$INSTDIR.old"
  ; The application has changed its shortcut, and a new one would lose its place in the Start menu.
  StrCmp $isUpdate 1 0 +2
  IfFileExists "$SMPROGRAMS\${NAME}.lnk" +2
  CreateShortcut "$SMPROGRAMS\${NAME}.lnk" "$INSTDIR\${NAME}.exe"
  StrCmp $isUpdate 1 +2
  CreateShortcut "$DESKTOP\${NAME}.lnk" "$INSTDIR\${NAME}.exe"
  WriteRegStr HKCU "${REGISTRY}" "DisplayName" "${NAME}"
  WriteRegStr HKCU "${REGISTRY}" "DisplayVersion" "${VERSION}"
  WriteRegStr HKCU "${REGISTRY}" "DisplayIcon" "$INSTDIR\${NAME}.exe"
  WriteRegStr HKCU "${REGISTRY}" "Publisher" "${NAME}"
  WriteRegStr HKCU "${REGISTRY}" "InstallLocation" "$INSTDIR"
  WriteRegStr HKCU "${REGISTRY}" "UninstallString" '"$INSTDIR\uninstall.exe"'
  WriteRegDWORD HKCU "${REGISTRY}" "EstimatedSize" ${KILOBYTES}
  WriteRegDWORD HKCU "${REGISTRY}" "NoModify" 1
  WriteRegDWORD HKCU "${REGISTRY}" "NoRepair" 1
  Call unlock
  StrCmp $isUpdate 1 0 done
  SetAutoClose true
  StrCmp $starts 1 0 done
  Exec '"$INSTDIR\${NAME}.exe" $arguments'
done:
SectionEnd

; Servers and settings are in other folders and stay.
Section "Uninstall"
  SetOutPath "$TEMP"
  ; The files of a running application cannot all be deleted.
  RMDir /r "$INSTDIR.old"
  StrCpy $R0 0
away:
  ClearErrors
  Rename "$INSTDIR" "$INSTDIR.old"
  IfErrors 0 gone
  IntOp $R0 $R0 + 1
  Sleep 500
  IntCmp $R0 10 0 away
  Abort "$(isRunning)"
gone:
  RMDir /r "$INSTDIR.old"
  Delete "$SMPROGRAMS\${NAME}.lnk"
  Delete "$DESKTOP\${NAME}.lnk"
  DeleteRegKey HKCU "${REGISTRY}"
  ; The application itself has created these entries.
  DeleteRegKey HKCU "Software\Classes\${SCHEME}"
  DeleteRegValue HKCU "Software\Microsoft\Windows\CurrentVersion\Run" "${NAME}"
SectionEnd
