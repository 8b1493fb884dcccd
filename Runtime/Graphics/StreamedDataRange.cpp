#include "Runtime/Graphics/StreamedDataRange.h"

// Provisional: textures and meshes have no data yet.
StreamedDataRange GetStreamedDataRange(const Object&)
{
    return {};
}
