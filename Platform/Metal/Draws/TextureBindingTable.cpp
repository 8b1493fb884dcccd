#include "Platform/Metal/Draws/TextureBindingTable.h"

void ClearSamplerCache() {}
