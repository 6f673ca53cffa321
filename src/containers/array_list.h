// A growable array of elements of one size, which may own things through callbacks.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/env.h"
#include "core/status.h"

namespace KAV_ENGINE {

// Each callback may be null: then nothing is prepared or released, and elements are copied by their bytes.
using ElementInit = Status (*)(void* element, void* context);
using ElementDestroy = Status (*)(void* element);
using ElementCopy = Status (*)(void* destination, const void* source);

struct ArrayList {
    Env* env;
    void* data;
    int32_t size;
    int32_t capacity;
    int32_t minCapacity;
    int32_t elementSize;
    void* context;  // for init; the environment unless set
    ElementInit init;
    ElementDestroy destroy;
    ElementCopy copy;
};

Status construct_ArrayList(ArrayList* list, Env* env, int32_t elementSize) KAV_SYMBOL(construct_ArrayList);
Status destruct_ArrayList(ArrayList* list) KAV_SYMBOL(destruct_ArrayList);
// A null context keeps the one before.
Status ArrayList_setElementFunc(ArrayList* list, void* context, ElementInit init, ElementDestroy destroy,
                                ElementCopy copy) KAV_SYMBOL(ArrayList_setElementFunc);
// These three empty the list and give its storage back.
Status ArrayList_clear(ArrayList* list) KAV_SYMBOL(ArrayList_clear);
Status ArrayList_recycle(ArrayList* list) KAV_SYMBOL(ArrayList_recycle);
Status ArrayList_init(ArrayList* list) KAV_SYMBOL(ArrayList_init);

// A list that cannot grow stays as it was, and gives kOutOfMemory.
Status ArrayList_resize(ArrayList* list, int32_t size) KAV_SYMBOL(ArrayList_resize);
Status ArrayList_add(ArrayList* list, const void* element) KAV_SYMBOL(ArrayList_add);
Status ArrayList_insert(ArrayList* list, int32_t index, const void* element) KAV_SYMBOL(ArrayList_insert);
Status ArrayList_erase(ArrayList* list, int32_t index) KAV_SYMBOL(ArrayList_erase);
// Both lists need the same element size, context and callbacks.
Status ArrayList_copy(ArrayList* destination, const ArrayList* source) KAV_SYMBOL(ArrayList_copy);

// For containers that keep their elements in a list: the address of an element, and an assignment.
void* elementAt(const ArrayList* list, int32_t index);
void copyElement(const ArrayList* list, void* destination, const void* source);
// Adds a slot for `*element`. That may be one of the list's own: then the pointer follows the storage.
Status addSlotFor(ArrayList* list, const void** element);

}  // namespace KAV_ENGINE
