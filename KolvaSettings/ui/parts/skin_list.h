#pragma once

// The list of skins: each with the candidate window in its colours, its name and what it
// is used for. Main thread only.

#include <string>
#include <vector>

#include "KolvaSettings/logic/skins/skin_entry.h"
#include "KolvaSettings/ui/parts/pick_list.h"

namespace kolva::settings {

class SkinListView : public PickList {
  Q_OBJECT

 public:
  using PickList::PickList;

  void show(std::vector<SkinRow> rows, const std::string& chosen);
  const std::vector<SkinRow>& rows() const { return rows_; }

 protected:
  QSize pictureSize() const override { return {64, 34}; }
  void paintPicture(QPainter* painter, const QRect& area, int row) const override;

 private:
  std::vector<SkinRow> rows_;
};

}  // namespace kolva::settings
