#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Player/Loading/PreloadObjectsOperation.h"

/// Loads the assets at a path of the ResourceManager, and all that they need.
class ResourceRequestOperation final : public PreloadObjectsOperation
{
public:
    using PreloadObjectsOperation::PreloadObjectsOperation;
};

/// Loads what lies at the path in the resources; all of it for an empty path. The operation is queued already; the
/// caller releases it.
ResourceRequestOperation* CreateResourceRequest(const core::string& path);
