; Asks the running program to close and waits for it, because it may be storing a draft or sending a letter. The packager's
; own check would end it. A running program's file can't be opened for writing. Started with "--quit", the program only
; passes the request on; while a letter is being saved it refuses, so it is asked again.
!macro customCheckAppRunning
  StrCpy $R1 0
  ${do}
    ${ifNot} ${FileExists} "$INSTDIR\${APP_EXECUTABLE_FILENAME}"
      ${exitDo}
    ${endIf}
    ClearErrors
    FileOpen $R0 "$INSTDIR\${APP_EXECUTABLE_FILENAME}" a
    ${ifNot} ${errors}
      FileClose $R0
      ${exitDo}
    ${endIf}
    ${if} $R1 == 20
      MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "$(appCannotBeClosed)" /SD IDCANCEL IDRETRY +2
      Quit
      StrCpy $R1 0
    ${endIf}
    ExecWait '"$INSTDIR\${APP_EXECUTABLE_FILENAME}" --quit'
    Sleep 1000
    IntOp $R1 $R1 + 1
  ${loop}
!macroend

; The packager leaves a copy of the whole installer behind, for an updater that this program doesn't use.
!macro customInstall
  Delete "$LOCALAPPDATA\${APP_INSTALLER_STORE_FILE}"
  RMDir "$LOCALAPPDATA\${APP_PACKAGE_NAME}-updater"
!macroend
