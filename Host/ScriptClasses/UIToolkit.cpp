#include "Host/ScriptClasses/UIToolkit.h"

namespace QuarnEngine::UIElements
{

static const auto s_Vertex = Class<Vertex>("QuarnEngine.UIElements.Vertex", "QuarnEngine.UIElementsModule.dll");

} // namespace QuarnEngine::UIElements
