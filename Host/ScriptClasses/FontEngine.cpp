/*
 * Ties three structs of the font engine to their full script names, all in one module. The static
 * objects do this during static initialization, before anything calls them by name.
 */
#include "Host/ScriptClasses/FontEngine.h"

namespace QuarnEngine::TextCore
{

static constexpr char kAssembly[] = "QuarnEngine.TextCoreFontEngineModule.dll";

static const auto s_GlyphRect = Class<GlyphRect>("QuarnEngine.TextCore.GlyphRect", kAssembly);
static const auto s_GlyphMarshallingStruct =
    Class<LowLevel::GlyphMarshallingStruct>("QuarnEngine.TextCore.LowLevel.GlyphMarshallingStruct", kAssembly);
static const auto s_FontReference =
    Class<LowLevel::FontReference>("QuarnEngine.TextCore.LowLevel.FontReference", kAssembly);

} // namespace QuarnEngine::TextCore
