; Self-update starts the installer while the program still stores its profile and an open draft. The packager's own check
; would end the program at once, so it comes only after the program had time to end by itself. A running program's file
; can't be opened for writing.
!macro customInit
  ${GetFileName} "$EXEDIR" $0
  StrCpy $0 $0 15
  ${if} $0 == "velmora-update-"
    StrCpy $1 0
    ${do}
      ${ifNot} ${FileExists} "$INSTDIR\${APP_EXECUTABLE_FILENAME}"
        ${exitDo}
      ${endIf}
      ClearErrors
      FileOpen $0 "$INSTDIR\${APP_EXECUTABLE_FILENAME}" a
      ${ifNot} ${errors}
        FileClose $0
        ${exitDo}
      ${endIf}
      Sleep 250
      IntOp $1 $1 + 1
    ${loopUntil} $1 == 80
  ${endIf}
!macroend

; The packager leaves a copy of the whole installer behind, for an updater that this program doesn't use.
!macro customInstall
  Delete "$LOCALAPPDATA\${APP_INSTALLER_STORE_FILE}"
  RMDir "$LOCALAPPDATA\${APP_PACKAGE_NAME}-updater"
!macroend
