#pragma once

#include "Runtime/Core/DynamicArray.h"

/// The changes of an asset that listeners hear of.
enum AssetChange : int32_t
{
    kAssetChanged = 0,
    kAssetClipsChanged = 1, ///< a controller plays other clips, and nothing else changed
    kAssetCleanedUp = 2,    ///< the listener has left the list
};

class AssetChangeListenerList;

/// Hears when an asset changes, for an object that keeps something derived from it. It leaves the asset by itself when
/// it dies.
class AssetChangeListener
{
public:
    using Callback = void (*)(void* userData, AssetChange change);

    AssetChangeListener() = default;
    AssetChangeListener(const AssetChangeListener&) = delete;
    ~AssetChangeListener() { Disconnect(); }

    void Connect(AssetChangeListenerList& list, Callback callback, void* userData);
    void Disconnect();
    bool IsConnected() const { return m_List != nullptr; }

private:
    friend AssetChangeListenerList;

    AssetChangeListenerList* m_List = nullptr;
    void* m_UserData = nullptr;
    Callback m_Callback = nullptr;
};

/// The listeners of an asset. They may come and go while they are being told.
class AssetChangeListenerList
{
public:
    ~AssetChangeListenerList() { Release(); }

    void Notify(AssetChange change);
    /// Tells all listeners that the asset is cleaned up, and disconnects them.
    void Release();

private:
    friend AssetChangeListener;

    dynamic_array<AssetChangeListener*> m_Listeners{kMemAnimation};
};
