#include "Runtime/Camera/InterfaceDepthTest.h"

#include "Runtime/Shaders/GlobalShaderProperties.h"

void SetInterfaceDepthTest(InterfaceDepthTest test)
{
    static const FastPropertyName s_ZTestMode("quarn_GUIZTestMode");
    GetGlobalShaderProperties().sheet.SetFloat(s_ZTestMode, test);
}
