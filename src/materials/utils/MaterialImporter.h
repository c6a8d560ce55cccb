/*
 * Turns core materials and maps into host materials and shaders through importers registered by
 * type. registerImporter() wraps a typed importer in a function that takes the base type, and the
 * import methods call these wrappers in turn. ImportSettings goes along with the call, so that
 * nested imports can use the same scale and flags.
 */
#pragma once

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "dataobjects/IMaterialHandle.h"
#include "foundation/Function.h"
#include "tintora/IMap.h"

namespace Kestal::Nubrix {

struct ImportSettings {
  enum Flag : int { Linear = 1, DetachedColorShaders = 2, OptimizeMaps = 4, SkipTrivial = 8, IgnoreUvTransform = 16 };
  float scale = 1;  // document unit to millimetres
  int flags = 0;
};

// Makes host nodes from core materials and maps. Importers are registered at start-up, asked in that order, and dropped
// by a finaliser. New nodes are inserted nowhere.
class MaterialImporter {
 public:
  // Maps become shaders, everything else materials; an importer's return type follows from T.
  template<class T> using Result = std::conditional_t<std::is_base_of_v<IMap, T>, BaseShader, BaseMaterial>;
  template<class T>
  static void registerImporter(
      Function<Result<T>*(EntityHolder<T> const&, BaseDocument*, ImportSettings const&)> importer) {
    using Base = std::conditional_t<std::is_base_of_v<IMap, T>, IMap, IMaterialHandle>;
    // Base, the wrapper's parameter, decides which addImporter() fits and so which list is used.
    addImporter([importer](EntityHolder<Base> const& entity, BaseDocument* document,
                           ImportSettings const& settings) -> Result<T>* {
      EntityHolder<T> typed = dynamicPointerCast<T>(entity);
      // Null, for another type or from the importer itself, sends the search on. A map derived
      // from T passes the cast too, so an importer for a derived type has to be registered before
      // that of its base.
      return typed ? importer(typed, document, settings) : nullptr;
    });
  }
  template<class T, class Node>
  static void registerImporter(Node* (*importer)(EntityHolder<T> const&, BaseDocument*, ImportSettings const&)) {
    // The explicit Function selects the overload above; a bare pointer would come back here.
    registerImporter<T>(Function<Result<T>*(EntityHolder<T> const&, BaseDocument*, ImportSettings const&)>(importer));
  }
  static void registerCommonImporters();  // of maps that become shaders of the host
  static BaseMaterial* importMaterial(EntityHolder<IMaterialHandle> const&, BaseDocument*, ImportSettings const&);
  static BaseShader* importMap(EntityHolder<IMap> const&, BaseDocument*, ImportSettings const&);
  static BaseShader* importMap(ColorOrMap const&, BaseDocument*, ImportSettings const&);
  static BaseShader* importLinearMap(EntityHolder<IMap> const&, BaseDocument*, ImportSettings const&);
  static BaseShader* importLinearMap(ColorOrMap const&, BaseDocument*, ImportSettings const&);

 private:
  using MaterialFunction =
      Function<BaseMaterial*(EntityHolder<IMaterialHandle> const&, BaseDocument*, ImportSettings const&)>;
  using MapFunction = Function<BaseShader*(EntityHolder<IMap> const&, BaseDocument*, ImportSettings const&)>;
  static void addImporter(MaterialFunction);
  static void addImporter(MapFunction);
  static void dropAtTheEnd();
  static Stack<MaterialFunction> sMaterialImporters;
  static Stack<MapFunction> sMapImporters;
};

// As the parameters of the document hold it.
::Vector toDocumentColor(Rgb const& linear, BaseDocument*, ImportSettings const&);
BaseShader* createCinemaColorShader(Rgb const&, BaseDocument*, ImportSettings const&);

}
