# Starts windows.cs, which Windows compiles on the spot. The application runs this script; see src/main/shell/native.
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Windows.Forms, System.Drawing, System.Web.Extensions
$libraries = @(
  [System.Windows.Forms.Form].Assembly.Location
  [System.Drawing.Icon].Assembly.Location
  [System.Web.Script.Serialization.JavaScriptSerializer].Assembly.Location
)
# Without -IgnoreWarnings a mere warning of the compiler is an error.
Add-Type -LiteralPath (Join-Path $PSScriptRoot 'windows.cs') -ReferencedAssemblies $libraries -IgnoreWarnings
[VezorIvarive.DesktopHelper]::Run()
