#pragma once

#include <cstdint>

/// The purpose of a transfer. The word goes unchanged to every routine; classes give further bits a meaning of their
/// own.
enum TransferFlags : uint64_t
{
    kTransferOfObject = 0x1,            ///< a whole object is read from a file
    kTransferSkipNamesInJSON = 0x2,     ///< fields with kMetaNotInJSON are left out
    kTransferNameReferencedTypes = 0x8, ///< type trees tell the class of fields marked [SerializeReference]
    kTransferWithoutIndexes = 0x20,     ///< type trees give fields with kMetaNoIndex no number
    kTransferWithoutCallbacks = 0x80,   ///< scripts don't hear of it: a remapping transfer follows, which tells them
    kTransferFromFile = 0x100,          ///< set for every object that is read from a serialized file
    kTransferSwapBytes = 0x200,         ///< the stored data has the other byte order
    kTransferWithoutHierarchy = 0x4000, ///< game objects leave out their components, and components their game object
    kTransferThreaded = 0x800000,       ///< references may lead to objects that a loading thread has made
    kTransferBuiltInResources = 0x1000000,
    kTransferForUnusedAssets = 0x2000000, ///< only references that keep their objects in memory count
};

/// Properties of one field. Type trees store the word, and hand it down to everything inside the field.
enum TransferMetaFlags : uint32_t
{
    kMetaNone = 0,
    kMetaHidden = 0x1,
    kMetaNotEditable = 0x10,     ///< editors show the field, but nobody changes it there
    kMetaAssetList = 0x20,       ///< the materials of renderers, the clips of animations
    kMetaHierarchy = 0x40,       ///< the references that tie a game object, its components and its children together
    kMetaBool = 0x100,           ///< a single byte that JSON may write as true or false
    kMetaNoIndex = 0x1000,       ///< see kTransferWithoutIndexes
    kMetaAligned = 0x4000,       ///< padding up to a multiple of 4 follows. Set by Align.
    kMetaAlignedInside = 0x8000, ///< something inside is aligned: never read it as one block. Set by Align.
    kMetaNotInJSON = 0x80000,
    kMetaVector = 0x200000, ///< set by the routines of vectors, quaternions and colours
    kMetaSetOfBits = 0x400000,
    kMetaNotAnimatable = 0x800000, ///< clips don't find the field by its path. The class may still offer it to them.
    kMetaHexadecimal = 0x1000000,  ///< JSON writes the number in hexadecimal
    kMetaCharacter = 0x2000000,    ///< a number that scripts take for a character
    kMetaUnmanaged = 0x8000000,    ///< lies in script objects as plain memory: fixed buffers, lazily loaded references
    kMetaComponents = 0x10000000,  ///< a game object's list of components
};
