#include "ScriptClasses/Jobs.h"

namespace QuarnEngine
{

static const auto s_JobRanges = Class<JobRanges>("Quarn.Jobs.LowLevel.Unsafe.JobRanges", "QuarnEngine.CoreModule.dll");

} // namespace QuarnEngine
