#pragma once

#include <cstdint>

struct AsyncUploadRequest;

/// Names an upload, also long after it is done. Without a request there is none: see AsyncUploadManager.
struct AsyncUploadHandle
{
    const AsyncUploadRequest* request = nullptr;
    uint32_t version = 0;
};
