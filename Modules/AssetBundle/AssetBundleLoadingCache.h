#pragma once

#include "Runtime/Serialize/CacheReaderBase.h"

#include <memory>

/// The memory through which the serialized files of all loaded bundles are read: blocks of one size. The one that was
/// used longest ago is taken for the next. Scripts may change how many there are, from any thread.
namespace AssetBundleLoadingCache
{
constexpr uint32_t kBlockSize = 7168;
constexpr uint32_t kDefaultBlockCount = 146;
constexpr uint32_t kDefaultMaxBlocksPerFile = 36;

uint32_t GetBlockCount();
void SetBlockCount(uint32_t count); ///< drops everything in memory if the number is new
uint32_t GetMaxBlocksPerFile();
void SetMaxBlocksPerFile(uint32_t count);

/// Makes a reader for one serialized file of a bundle. It is used, and destroyed, under the persistent manager's lock.
std::unique_ptr<CacheReaderBase> CreateReader(core::string_ref path);

/// Called when the module ends.
void Destroy();
} // namespace AssetBundleLoadingCache
