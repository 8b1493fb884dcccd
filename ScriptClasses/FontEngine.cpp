#include "ScriptClasses/FontEngine.h"

namespace QuarnEngine::TextCore
{

static constexpr char kAssembly[] = "QuarnEngine.TextCoreFontEngineModule.dll";

static const auto s_GlyphRect = Class<GlyphRect>("QuarnEngine.TextCore.GlyphRect", kAssembly);

namespace LowLevel
{

#define DECLARE(name) static const auto s_##name = Class<name>("QuarnEngine.TextCore.LowLevel." #name, kAssembly);
DECLARE(FontReference)
DECLARE(GlyphMarshallingStruct)
DECLARE(OTL_Script)
DECLARE(OTL_Language)
DECLARE(OTL_Feature)
DECLARE(OTL_Lookup)
DECLARE(SingleSubstitutionRecord)
DECLARE(MultipleSubstitutionRecord)
DECLARE(AlternateSubstitutionRecord)
DECLARE(LigatureSubstitutionRecord)
DECLARE(GlyphIDSequence)
DECLARE(SequenceLookupRecord)
DECLARE(ContextualSubstitutionRecord)
DECLARE(ChainingContextualSubstitutionRecord)
DECLARE(GlyphAdjustmentRecord)
DECLARE(GlyphPairAdjustmentRecord)
DECLARE(MarkToBaseAdjustmentRecord)
DECLARE(MarkToMarkAdjustmentRecord)
#undef DECLARE

} // namespace LowLevel
} // namespace QuarnEngine::TextCore
